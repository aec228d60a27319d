import { nameBasedId } from '#main/database/name-based-id.ts'

/** The id that every device gives to a vesk's default task state. */
export const defaultStateId = (veskId: string, key: 'in_progress' | 'waiting'): string =>
  nameBasedId('b99fffea-d992-4cca-9e9d-680d3f35584e', `${veskId}:${key}`)
