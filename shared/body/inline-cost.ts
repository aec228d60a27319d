/**
 * Budgets for the inline parser, which takes quadratic time on some lines. What is beyond them is plain text.
 * They decide what a copy means, so they are counted from the text alone and never measured: every process and
 * device must come to the same result. A unit is about a microsecond.
 */
export const LINE_BUDGET = 20_000
export const BODY_BUDGET = 150_000

const CALL = 20
const CHARACTER = 0.5
const DELIMITER = 8
/** A delimiter looks for its partner among all others. */
const DELIMITER_PAIR = 0.02
/** Each possible start of an address is read to the end of its word. */
const ADDRESS_CHARACTER = 0.1
/** Within an address, each sign of a run of punctuation looks ahead for the end of the run. */
const PUNCTUATION_PAIR = 0.015

const TOKEN = /\\.|[`*_<[\]]|==|(@|:\/\/|www\.)/gi
const PUNCTUATION = /(?:[!"'()*,.:;?\]_~]|&[a-z]+;)+/gi

/** What parsing this text costs. Counting stops beyond `LINE_BUDGET`. */
export function parseCost(text: string): number {
  let cost = CALL + text.length * CHARACTER
  let delimiters = 0
  for (const { 1: address, index } of text.matchAll(TOKEN)) {
    if (cost > LINE_BUDGET) break
    cost += DELIMITER + 2 * delimiters++ * DELIMITER_PAIR
    if (!address) continue
    const space = text.indexOf(' ', index)
    const word = text.slice(index, space < 0 ? undefined : space)
    cost += word.length * ADDRESS_CHARACTER
    for (const run of word.match(PUNCTUATION) ?? []) cost += run.length ** 2 * PUNCTUATION_PAIR
  }
  return cost
}
