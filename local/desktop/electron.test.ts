import { app, globalShortcut, safeStorage } from 'electron'
import { expect, test } from 'vitest'
import { desktop } from './outside.ts'

test('code of the main process runs in a unit test, without a browser', () => {
  expect(app.getName()).toBe('Orvanel')
  expect(app.getPath('userData')).toMatch(/orvanel-unit-.*orvanel$/)
  let pressed = 0
  const count = () => {
    pressed += 1
  }
  expect(globalShortcut.register('Alt+Space', count)).toBe(true)
  expect(globalShortcut.register('Alt+Space', count)).toBe(false)
  expect([desktop.press('Alt+Space'), desktop.press('Alt+X'), pressed]).toEqual([true, false, 1])
})

test('a secret is kept encrypted, and a changed one refused', () => {
  const secret = safeStorage.encryptString('열쇠')
  expect(secret.includes('열쇠')).toBe(false)
  expect(safeStorage.decryptString(secret)).toBe('열쇠')
  secret[secret.length - 1]! ^= 1
  expect(() => safeStorage.decryptString(secret)).toThrow()
})
