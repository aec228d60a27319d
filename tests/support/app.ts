// A story is an end-to-end test that drives the built app:
//
//   test('…', async () => {
//     await using app = await startApp()                      // its own data folder, closed at the end of the test
//     const window = await app.window()                       // a Playwright page; app.window('capture') for others
//     await window.getByRole('button', { name: '설정' }).click()
//     await app.run(({ desktop }) => desktop.press('CommandOrControl+Shift+Space'))
//     await app.restart()                                     // also kill(), start(), relaunched(): fetch windows anew
//   })
//
// `app.run` takes a function that runs inside the main process with the module `electron`; its `desktop`
// controls everything outside the app: see local/desktop/outside.ts. `npx vitest run --project stories
// tests/<file>` runs one file.
import { join } from 'node:path'
import { App, type LaunchOptions } from '#local/desktop/launch.ts'

export type { App }

const main = join(import.meta.dirname, '../../dist/main/main.js')

export const startApp = (options: LaunchOptions = {}): Promise<App> => App.launch(main, options)
