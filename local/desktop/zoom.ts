import { displayScale, headless, type Pane } from './chromium.ts'

/**
 * Zooms a page as the browser does: the window has fewer CSS pixels, and the pixel ratio grows. CSS `zoom`
 * would not change `100vh`, `innerWidth` and media queries.
 */
export async function zoomPage({ page, cdp }: Pane, factor: number): Promise<void> {
  if (headless) {
    const { width, height } = page.viewportSize()!
    await cdp.send('Emulation.setDeviceMetricsOverride', {
      width: Math.round(width / factor),
      height: Math.round(height / factor),
      deviceScaleFactor: (displayScale ?? 1) * factor,
      mobile: false,
    })
    return
  }
  await cdp.send('Emulation.clearDeviceMetricsOverride')
  if (factor === 1) return
  // With a size of 0, the page has the window's size, divided by the scale.
  await cdp.send('Emulation.setDeviceMetricsOverride', {
    width: 0,
    height: 0,
    scale: factor,
    deviceScaleFactor: (await page.evaluate(() => devicePixelRatio)) * factor,
    mobile: false,
  })
}
