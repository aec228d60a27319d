import { en } from './en.ts'
import { fill, type Params } from './fill.ts'
import { ko } from './ko.ts'
import { resolveLocale, type UiLanguage, uiLocale } from './locale.ts'

/** The text of a key in the language of this process, with its placeholders filled. */
export const t = <Key extends MessageKey>(key: Key, ...params: MessageParams<Key>): string =>
  translate(uiLocale(), key, ...params)

/** The text of a key in a given language. A parameter `count` also chooses between singular and plural. */
export function translate<Key extends MessageKey>(
  language: unknown,
  key: Key,
  ...[params]: MessageParams<Key>
): string {
  const locale = resolveLocale(language)
  const catalog: Partial<MessageCatalog> = locale === 'ko' ? ko : en
  const message = catalog[key]
  if (message === undefined) throw new Error(`No text has the key ${key}`)
  return fill(typeof message === 'string' ? message : message[pluralForm(locale, params)], params)
}

export type MessageKey = keyof typeof ko
export type MessageCatalog = Readonly<Record<MessageKey, string | PluralMessage>>

/** What a text needs: nothing, or one object with a value for each of its placeholders. */
export type MessageParams<Key extends MessageKey> = [ParamName<Key>] extends [never]
  ? []
  : [params: Readonly<Record<ParamName<Key>, string | number>>]

type ParamName<Key extends MessageKey> = Key extends MessageKey
  ? Placeholder<(typeof ko)[Key]> | ((typeof en)[Key] extends PluralMessage ? 'count' : never)
  : never

type Placeholder<Text extends string> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? Name | Placeholder<Rest>
  : never

type PluralMessage = { readonly one: string; readonly other: string }

function pluralForm(locale: UiLanguage, params?: Params): keyof PluralMessage {
  return pluralRules(locale).select(Number(params?.count)) === 'one' ? 'one' : 'other'
}

const rules = new Map<UiLanguage, Intl.PluralRules>()

function pluralRules(locale: UiLanguage): Intl.PluralRules {
  const known = rules.get(locale) ?? new Intl.PluralRules(locale)
  rules.set(locale, known)
  return known
}
