/** Runs jobs one at a time, in the order they were given. A job that fails doesn't stop the later ones. */
export class SerialQueue {
  #last: Promise<void> = Promise.resolve()

  run<Result>(job: () => Result | Promise<Result>): Promise<Result> {
    const result = this.#last.then(job)
    this.#last = result.then(ignore, ignore)
    return result
  }

  /** Resolves once the jobs given so far have ended, however they ended. */
  idle(): Promise<void> {
    return this.#last
  }
}

const ignore = () => {}
