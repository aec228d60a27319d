/** Gathers vesks under one name; which vesks belong to it is written on the vesks. */
export interface Group {
  id: string
  name: string
  sortOrder: number
  createdAt: string
  updatedAt: string
}
