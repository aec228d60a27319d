/** A named group of tasks inside one vesk. */
export interface Section {
  id: string
  workspaceId: string
  name: string
  sortOrder: number
  createdAt: string
  updatedAt: string
}
