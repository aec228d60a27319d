/** A pane whose width the user sets, and where the window remembers it. */
export interface Pane {
  key: string
  width: number
  min: number
  max: number
  cssVar: string
}

export const SIDEBAR: Pane = {
  key: 'orvanel.sidebarWidth',
  width: 216,
  min: 160,
  max: 360,
  cssVar: '--sidebar-w',
}
export const DETAIL: Pane = {
  key: 'orvanel.detailWidth',
  width: 460,
  min: 320,
  max: 640,
  cssVar: '--detail-w',
}

export function storedWidth(pane: Pane): number
export function storedWidth<Fallback>(pane: Pane, fallback: Fallback): number | Fallback
export function storedWidth(pane: Pane, fallback: unknown = pane.width): unknown {
  try {
    const text = localStorage.getItem(pane.key)
    const width = text?.trim() ? Number(text) : Number.NaN
    return width >= pane.min && width <= pane.max ? width : fallback
  } catch {
    return fallback
  }
}

export function rememberWidth(pane: Pane, width: number): void {
  try {
    localStorage.setItem(pane.key, String(Math.round(width)))
  } catch {
    // The width is right for this launch; only the next one starts at the default.
  }
}
