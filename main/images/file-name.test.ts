import { expect, test } from 'vitest'
import { fileName } from './file-name.ts'

test.each([
  ['회의 3:00 "안"?.png', '회의 3_00 _안__.png', '회의 3:00 "안"?.png'],
  ['../a\\b', '.._a_b.png', '.._a_b.png'],
  ['con.png', '_con.png', 'con.png'],
  ['LPT1', '_LPT1.png', 'LPT1.png'],
  ['console.PNG', 'console.PNG', 'console.PNG'],
])('the original of %j is saved as %j on Windows and %j on macOS', (name, windows, mac) => {
  const image = { name, mime: 'image/png' } as const
  expect([fileName(image, 'win32'), fileName(image, 'darwin')]).toEqual([windows, mac])
})
