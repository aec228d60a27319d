import { remember, remembered } from '../view/window-storage.ts'

/** A resizable pane, with the storage key of its width. */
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
  const width = Number(remembered(pane.key))
  return width >= pane.min && width <= pane.max ? width : fallback
}

export function rememberWidth(pane: Pane, width: number): void {
  remember(pane.key, String(Math.round(width)))
}
