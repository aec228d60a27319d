export const APPEARANCES = ['system', 'light', 'dark'] as const
export type Appearance = (typeof APPEARANCES)[number]

/** What the menu bar or the tray says beside the icon. */
export type TrayDisplay = 'session' | 'rhythm' | 'both'
