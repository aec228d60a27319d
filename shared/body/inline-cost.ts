import type { TextNode } from './document.ts'
import { utf8Length } from './hash.ts'

/**
 * Budgets for the inline parser, which takes quadratic time on some lines. Text beyond them is read as plain
 * text. Every process and device must get the same result, so costs are computed from the text and never
 * measured. A unit is about a microsecond.
 */
export const LINE_BUDGET = 20_000
const BODY_BUDGET = 150_000

const CALL = 20
const CHARACTER = 0.5
const DELIMITER = 8
/** The parser compares a delimiter with all others to find its partner. */
const DELIMITER_PAIR = 0.02
/** Each possible start of an address is read to the end of its word. */
const ADDRESS_CHARACTER = 0.1
/** Within an address, each character of a run of punctuation searches for the end of the run. */
const PUNCTUATION_PAIR = 0.015

const TOKEN = /\\.|[`*_<[\]]|==|(@|:\/\/|www\.)/gi
const PUNCTUATION = /(?:[!"'()*,.:;?\]_~]|&[a-z]+;)+/gi

/** The cost of parsing this text. Counting stops beyond `LINE_BUDGET`. */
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

/** The approximate size of a paragraph, and of each run of text in it, in an envelope. */
const PARAGRAPH_BYTES = 50
const RUN_BYTES = 50
/** Further runs in a line don't raise the budget: dense markup must not pay for its own parsing. */
const EARNING_RUNS = 12
/** Ordinary formatting costs less than this for each byte of the document that it yields. */
const UNITS_PER_BYTE = 0.5

/**
 * The budget for all lines of one body. A body without an envelope has only its copy, and must keep its
 * formatting however long it is: its budget grows with the formatted lines that were read.
 */
export class BodyBudget {
  readonly #grows: boolean
  #spent = 0
  #earned = 0

  constructor({ hasEnvelope = false } = {}) {
    this.#grows = !hasEnvelope
  }

  get usedUp(): boolean {
    return this.#spent > Math.max(BODY_BUDGET, this.#earned)
  }

  spend(cost: number): void {
    this.#spent += cost
  }

  /** Raises the budget for a line that was parsed into these runs. */
  earn(line: string, runs: readonly TextNode[]): void {
    if (!this.#grows || !runs.some(run => run.marks)) return
    const bytes = PARAGRAPH_BYTES + utf8Length(line) + RUN_BYTES * Math.min(runs.length, EARNING_RUNS)
    this.#earned += bytes * UNITS_PER_BYTE
  }
}
