/** The element ids of the main window's sidebar and of the button that shows and hides it. */
export const SIDEBAR_ID = 'orvanel-sidebar'
export const SIDEBAR_BUTTON_ID = 'orvanel-sidebar-button'
