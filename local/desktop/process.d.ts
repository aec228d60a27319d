declare namespace NodeJS {
  /** Added to the process by Electron; see hook.ts. */
  interface Process {
    readonly resourcesPath: string
  }
}
