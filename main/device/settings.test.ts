import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { Appearance } from '#shared/records/device-settings.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { deviceAppearance, deviceLanguage, deviceTrayDisplay } from './settings.ts'

let folder: string
let file: string
let theme: { themeSource: Appearance }
beforeEach(() => {
  folder = folderForTest()
  file = join(folder, 'appearance.json')
  theme = { themeSource: 'system' }
})

test('each setting is stored without changing the others, or those that a later version has added', () => {
  writeFileSync(file, '{"accent":"pine"}')
  deviceAppearance(file, theme).set('dark')
  deviceLanguage(file).set('en-GB')
  deviceTrayDisplay(file).set('rhythm')
  expect(theme.themeSource).toBe('dark')
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    accent: 'pine',
    appearance: 'dark',
    language: 'en-GB',
    trayDisplay: 'rhythm',
  })
  const next = { themeSource: 'system' as Appearance }
  expect(deviceAppearance(file, next).get()).toBe('dark')
  expect([deviceLanguage(file).get(), deviceTrayDisplay(file).get()]).toEqual(['en-GB', 'rhythm'])
})

test.each(['', '[1]', '7', '{"appearance":', '{"appearance":"sepia","language":"fr","trayDisplay":1}'])(
  'a file that holds %j counts as untouched',
  text => {
    writeFileSync(file, text)
    const appearance = deviceAppearance(file, theme)
    const display = deviceTrayDisplay(file)
    expect([appearance.get(), deviceLanguage(file).get(), display.get()]).toEqual(['system', 'ko', 'both'])
  },
)

test('a setting that cannot be stored does not change', () => {
  const appearance = deviceAppearance(file, theme)
  const display = deviceTrayDisplay(file)
  // A folder with its name can't be replaced by a file.
  mkdirSync(file)
  expect(() => appearance.set('dark')).toThrow('화면 모드를 저장하지 못했습니다')
  expect(() => display.set('session')).toThrow('화면 모드를 저장하지 못했습니다')
  expect(() => deviceLanguage(file).set('en-US')).toThrow('언어를 저장하지 못했습니다')
  expect([theme.themeSource, display.get()]).toEqual(['system', 'both'])
  expect(readdirSync(folder)).toEqual(['appearance.json'])
  // A folder in place of the temporary file can't be written or removed.
  mkdirSync(`${file}.tmp`)
  expect(() => appearance.set('dark')).toThrow('화면 모드를 저장하지 못했습니다')
})
