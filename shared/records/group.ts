/** A named group of vesks; each vesk stores which group it belongs to. */
export interface Group {
  id: string
  name: string
  sortOrder: number
  createdAt: string
  updatedAt: string
}
