import { fillMagazine, magazineInEnglish } from './magazine.ts'
import type { Picture } from './take.ts'

export const signedIn = true

export const pictures: Record<string, Picture> = {
  'board-en': async app => {
    await app.quit()
    await app.start(['--lang=en-GB'])
    const page = await app.window()
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
    await page.setViewportSize({ width: 1280, height: 800 })
    await press('Tasks')
    await fillMagazine(await app.window('capture'), magazineInEnglish)
    await press('View')
    await press('Date board')
    await page.keyboard.press('Escape')
    return page
  },
}
