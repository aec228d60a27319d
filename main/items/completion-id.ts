import { nameBasedId } from '../database/name-based-id.ts'

// Part of the data format: devices have stored rows with ids of this namespace.
const NAMESPACE = '8104a57b-9fe6-45c7-9897-9baab8770cd6'

/** One id for a task and the day it was completed on, so that two devices write one row. */
export const completionId = (itemId: string, round: string): string =>
  nameBasedId(NAMESPACE, `${itemId}:${round}`)
