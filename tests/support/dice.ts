/** Seeded random numbers: `dice(seed)(6)` is one of 0 to 5, in the same sequence at every run. */
export function dice(seed: number) {
  let state = seed
  return (sides: number) => {
    state = (state * 48271) % 2147483647
    return Math.floor((state / 2147483647) * sides)
  }
}
