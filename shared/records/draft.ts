/** Text that an editor hadn't saved when its window closed. */
export interface Draft {
  id: string
  label: string
  /** JSON. */
  content: string
  updatedAt: string
  /** The user knows that the text isn't saved, so nothing points to it after the next start. */
  known?: true | undefined
}
