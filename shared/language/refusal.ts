import { fill } from './fill.ts'
import { ko } from './ko.ts'
import type { MessageParams } from './translate.ts'

type Sentence<Key> = Key extends `errors.${infer Name}` ? Name : never
type AnyName = Sentence<keyof typeof ko>
type Values<Name extends AnyName> = MessageParams<`errors.${Name}`>

/** The name of a sentence with which a service refuses: an `errors.` key of the catalogue, without that prefix. */
export type RefusalName = { [Name in AnyName]: Values<Name> extends [] ? Name : never }[AnyName]

/** The sentence itself, in Korean: the form in which refusals leave the main process. */
export const refusalText = <Name extends AnyName>(name: Name, ...[values]: Values<Name>): string =>
  fill(ko[`errors.${name}`], values)

/** An error that tells the user why a service did nothing; English windows find its text by the same entry. */
export const refusal = <Name extends AnyName>(name: Name, ...values: Values<Name>): Error =>
  new Error(refusalText(name, ...values))

/** Whether a value from outside is one of these sentences. */
export const isRefusalText = (value: unknown): value is string =>
  Object.entries(ko).some(([key, text]) => text === value && key.startsWith('errors.'))
