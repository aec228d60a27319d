import { headless } from './chromium.ts'
import { type Answer, type Asked, desktop } from './outside.ts'
import type { BrowserWindow } from './window.ts'

interface FileDialogOptions {
  title?: string
  defaultPath?: string
  buttonLabel?: string
  filters?: { name: string; extensions: string[] }[]
  message?: string
}
export interface OpenDialogOptions extends FileDialogOptions {
  properties?: (
    | 'openFile'
    | 'openDirectory'
    | 'multiSelections'
    | 'showHiddenFiles'
    | 'createDirectory'
    | 'promptToCreate'
    | 'noResolveAliases'
    | 'treatPackageAsDirectory'
    | 'dontAddToRecent'
  )[]
}
export interface SaveDialogOptions extends FileDialogOptions {
  nameFieldLabel?: string
  showsTagField?: boolean
  properties?: ('showHiddenFiles' | 'createDirectory' | 'showOverwriteConfirmation' | 'dontAddToRecent')[]
}
export interface MessageBoxOptions {
  message: string
  type?: 'none' | 'info' | 'error' | 'question' | 'warning'
  buttons?: string[]
  defaultId?: number
  cancelId?: number
  title?: string
  detail?: string
  checkboxLabel?: string
  checkboxChecked?: boolean
  noLink?: boolean
}
export interface OpenDialogReturnValue {
  canceled: boolean
  filePaths: string[]
}
export interface SaveDialogReturnValue {
  canceled: boolean
  filePath: string
}
export interface MessageBoxReturnValue {
  response: number
  checkboxChecked: boolean
}

type Ask<Options, Result> = {
  (options: Options): Promise<Result>
  (window: BrowserWindow, options: Options): Promise<Result>
}
const asking =
  <Options, Result>(
    kind: Asked['kind'],
    complete: (answer: Answer | undefined, options: Options) => Result,
  ) =>
  async (...args: [Options] | [BrowserWindow, Options]): Promise<Result> => {
    const options = args.at(-1) as Options
    return complete(await ask({ kind, hasParent: args.length > 1, ...options }), options)
  }

export const dialog = {
  showOpenDialog: asking('open', answer => ({
    canceled: !answer?.filePaths?.length,
    filePaths: answer?.filePaths ?? [],
  })) as Ask<OpenDialogOptions, OpenDialogReturnValue>,
  showSaveDialog: asking('save', answer => ({
    canceled: !answer?.filePath,
    filePath: answer?.filePath ?? '',
  })) as Ask<SaveDialogOptions, SaveDialogReturnValue>,
  showMessageBox: asking('message', (answer, { cancelId = 0 }: MessageBoxOptions) => ({
    response: answer?.response ?? cancelId,
    checkboxChecked: answer?.checkboxChecked ?? false,
  })) as Ask<MessageBoxOptions, MessageBoxReturnValue>,
  showErrorBox(title: string, content: string): void {
    console.error(`${title}: ${content}`)
    desktop.dialogs.push({ kind: 'error', title, message: content })
  },
}

/** Dialogs that wait for an answer in the desk window. */
export const waiting: { asked: Asked; answer: (answer?: Answer) => void }[] = []

async function ask(asked: Asked): Promise<Answer | undefined> {
  desktop.dialogs.push(asked)
  const ready = desktop.answers.shift()
  if (ready || headless) return ready
  return new Promise(resolve => {
    const entry = {
      asked,
      answer(answer?: Answer) {
        waiting.splice(waiting.indexOf(entry), 1)
        resolve(answer)
      },
    }
    waiting.push(entry)
  })
}
