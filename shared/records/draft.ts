/** Text that an editor hadn't saved when its window closed. */
export interface Draft {
  id: string
  label: string
  /** JSON. */
  content: string
  updatedAt: string
}
