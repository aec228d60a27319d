// The two pictures of the README; docs/ has them as JPEG, 1600 pixels wide.
import { readFileSync } from 'node:fs'
import { seedGoogle } from '#local/google/seed.ts'
import { deviceZone } from '#shared/dates/wall-clock.ts'
import { connectCalendar } from '../support/calendar.ts'
import { choosePictures } from '../support/picture-files.ts'
import { openRoom } from './room.ts'
import type { Picture } from './take.ts'

export const signedIn = true

export const pictures: Record<string, Picture> = {
  'readme-board': async (app, google) => {
    seedGoogle(google, new Date(), deviceZone())
    await connectCalendar(app, google, 'server')
    await app.restart() // the window hasn't been told of a connection made without it
    const page = await openRoom(app)
    await page.setViewportSize({ width: 1280, height: 800 })
    const buffer = readFileSync(new URL('../../renderer/assets/rooms/jeju-studio.jpg', import.meta.url))
    await choosePictures(page, [{ name: '표지 시안 B.jpg', mimeType: 'image/jpeg', buffer }])
    await page.locator('.card.is-image img').waitFor()
    await page.mouse.move(0, 0)
    return page
  },
  'readme-calendar': async app => {
    const page = await app.window()
    await page.getByRole('button', { name: '캘린더', exact: true }).click()
    await page.locator('.cal-ev', { hasText: '치과' }).first().waitFor()
    return page
  },
}
