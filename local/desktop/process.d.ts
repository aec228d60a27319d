declare namespace NodeJS {
  /** What Electron adds to the process; see hook.ts. */
  interface Process {
    readonly resourcesPath: string
  }
}
