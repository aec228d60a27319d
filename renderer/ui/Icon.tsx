/** The icons. Each is a mask in icons.css, so it has the colour of the text around it. */
export const icons = [
  'calendar',
  'list',
  'task',
  'note',
  'settings',
  'link',
  'keyboard',
  'close',
  'plus',
  'check',
  'left',
  'right',
  'down',
  'search',
  'refresh',
  'sidebar',
  'sidebarExpand',
  'clock',
  'repeat',
  'users',
  'location',
  'sunMoon',
  'float',
  'trash',
  'flag',
  'expand',
  'open',
] as const

export type IconName = (typeof icons)[number]

/** Decorative and hidden from screen readers: give the button beside or around it a name. */
export const Icon = ({ name, className = '' }: { name: IconName; className?: string }) => (
  <span className={`ui-icon i-${name} ${className}`} aria-hidden="true" />
)
