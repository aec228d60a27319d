// Fails when a Korean message for the user is outside the catalogue: English windows couldn't translate it.
// The calendar's self-test and the log are for developers, and exempt.
import { globSync, readFileSync } from 'node:fs'

const EXEMPT = /\.test\.tsx?$|testing\.ts$|^shared\/language\/|^main\/calendar\/probe\//
const COMMENT_OR_LOG = /^\s*(?:\/\/|\/?\*)|console\.\w+\(/
/** Korean text inside an error, or a text with the ending of a Korean sentence. */
const SENTENCE = /Error\(.*[가-힣]|[가-힣][다요]\.?['"`]/

for (const found of globSync('{main,renderer,shared,window-api}/**/*.{ts,tsx}')) {
  const file = found.replaceAll('\\', '/')
  if (EXEMPT.test(file)) continue
  for (const [index, line] of readFileSync(file, 'utf8').split('\n').entries()) {
    if (COMMENT_OR_LOG.test(line) || !SENTENCE.test(line)) continue
    console.error(
      `${file}:${index + 1} holds a Korean sentence. Add it to shared/language/ and throw refusal('…').`,
    )
    process.exitCode = 1
  }
}
