import type { MouseEvent } from 'react'
import { followsPressIn } from '../../ui/pointer.ts'

/**
 * Whether a click on a button that writes to the guests at once is meant for it. The editor may open under the mouse,
 * and a slow or shaky second click on the event would hit the button.
 */
export const isMeant = (click: MouseEvent): boolean => !followsPressIn(click, 'cal-centre')
