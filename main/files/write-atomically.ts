import { randomUUID } from 'node:crypto'
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { refusal } from '#shared/language/refusal.ts'

type Content = string | Uint8Array

interface Options {
  /** The default allows only the owner to read the file. */
  mode?: number
  /**
   * The temporary file's name. The default isn't derived from the file's own name, which may already have the
   * maximum length.
   */
  temporaryName?: string
}

/**
 * Replaces a file completely or not at all, even if the app crashes: temporary file, flush, rename. The
 * folder must exist.
 */
export async function writeFileAtomically(file: string, content: Content, options?: Options): Promise<void> {
  const { temporary, how } = prepare(file, options)
  try {
    await rm(temporary, { force: true }) // a crash may have left one
    await writeFile(temporary, content, how)
    await rename(temporary, file)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {}) // the first error is the one to report
    throw error
  }
}

/** The same for a file whose path the user chose: the error tells them what to do. */
export async function writeChosenFile(file: string, content: Content): Promise<void> {
  await writeFileAtomically(file, content).catch(cause => {
    throw Object.assign(refusal('fileNotSaved'), { cause })
  })
}

export function writeFileAtomicallySync(file: string, content: Content, options?: Options): void {
  const { temporary, how } = prepare(file, options)
  try {
    rmSync(temporary, { force: true })
    writeFileSync(temporary, content, how)
    renameSync(temporary, file)
  } catch (error) {
    try {
      rmSync(temporary, { force: true })
    } catch {
      // The first error is the one to report.
    }
    throw error
  }
}

function prepare(file: string, { mode = 0o600, temporaryName = `.${randomUUID()}.tmp` }: Options = {}) {
  // Exclusive creation never follows a symbolic link.
  return { temporary: join(dirname(file), temporaryName), how: { flag: 'wx', mode, flush: true } }
}
