import { expect, test } from 'vitest'
import { imageName } from './image-name.ts'

const PASTED = '붙여 넣은 이미지 2026-03-02 09.05'

test.each([
  ['without its folders', 'C:\\사진/봄\\ 표지\t\x85.png ', false, '표지.png'],
  ['cut to 255 units', '가'.repeat(300), false, '가'.repeat(255)],
  ['without half an emoji', `${'가'.repeat(254)}🌸`, false, '가'.repeat(254)],
  ['with a whole emoji', `${'가'.repeat(253)}🌸`, false, `${'가'.repeat(253)}🌸`],
  ['after the time when nothing is left', '사진/ ', false, PASTED],
  ['after the time when it was pasted', 'image.png', true, PASTED],
])('a picture is named %s', (_, name, clipboard, expected) => {
  expect(imageName({ name }, new Date(2026, 2, 2, 9, 5), clipboard)).toBe(expected)
})
