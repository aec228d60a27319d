import type { Picture } from './take.ts'

export const pictures: Record<string, Picture> = {
  entry: async app => {
    const window = await app.window()
    await window.getByRole('combobox', { name: '언어' }).waitFor()
    return window
  },
}
