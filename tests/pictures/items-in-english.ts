import { magazineInEnglish, openWork } from './magazine.ts'
import type { Picture } from './take.ts'

export const pictures: Record<string, Picture> = {
  'board-en': async app => {
    const page = await openWork(app, magazineInEnglish, ['--lang=en-GB'])
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
    for (const name of ['Tasks', 'View', 'Date board']) await press(name)
    await page.keyboard.press('Escape')
    return page
  },
}
