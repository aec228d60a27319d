import { ko } from './ko.ts'

type Sentence<Key> = Key extends `errors.${infer Name}` ? Name : never

/** The name of a sentence with which a service refuses: an `errors.` key of the catalogue, without that prefix. */
export type RefusalName = Sentence<keyof typeof ko>

/** The sentence itself, in Korean: the form in which refusals leave the main process. */
export const refusalText = (name: RefusalName): string => ko[`errors.${name}`]

/** An error that tells the user why a service did nothing; English windows find its text by the same entry. */
export const refusal = (name: RefusalName): Error => new Error(refusalText(name))

/** Whether a value from outside is one of these sentences. */
export const isRefusalText = (value: unknown): value is string =>
  Object.entries(ko).some(([key, text]) => text === value && key.startsWith('errors.'))
