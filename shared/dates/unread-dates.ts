import { WEEKDAY, WEEKDAY_LETTERS } from './recur.ts'

/** Patterns of an English month and of a day in it. */
export const MONTH =
  '(jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)'
export const DAY = '(\\d{1,2})(?:st|nd|rd|th)?'

/** A phrase in which a space stands for white space and `_` for white space that may be missing. */
export const spaced = (phrase: string): string => phrase.replaceAll(' ', '\\s+').replaceAll('_', '\\s*')

/**
 * Whether a date is only a part of what the text around it says: one end of a range, one day of a list, "by
 * Friday", "last Friday" or 다음 달 5일.
 */
export function belongsToMore(phrase: string, before: string, after: string): boolean {
  const [ahead, behind] = [before.slice(-NEAR), after.slice(0, NEAR)]
  if (changesDate.test(ahead) || joinsBefore.test(ahead) || joinsAfter.test(behind)) return true
  // The Friday of 1월 5일 금요일 is that day's, not the coming one.
  if (phrase.endsWith('요일') && /(?<!\d|박\s*)\d{1,2}(?:일|\/\d{1,2})\s*$/.test(ahead)) return true
  // "5 - 7 Jan" is a range, but not "Phase 2 - Jan 7".
  if (/^\d{1,2}(?!\d|\s*월|\/)/.test(phrase) && /\d\s*[~\-–—]\s*$/.test(ahead)) return true
  return /\d/.test(phrase) && /^\s*(?:[~\-–—]\s*\d|안에\s)/.test(behind)
}

/** Whether a line that was read without a date still names one, in a form or a place that quick add doesn't know. */
export const namesDate = (title: string): boolean =>
  beginsWithDate.test(title.slice(0, NEAR)) || endsInDate.test(title.slice(-NEAR)) || hasDay.test(title)

/** As many characters as any of these phrases needs, so that the cost doesn't grow with the line. */
const NEAR = 60

const PREPOSITION = 'by|before|until|till|after|since|from|for|of'
/** "Send report by 3pm" names no time to begin at. */
export const endsInPreposition = new RegExp(`(?<!\\S)(?:${PREPOSITION})\\s*$`, 'i')

const [IN_YEAR, IN_MONTH] = ['(?:0?[1-9]|1[0-2])', '(?:0?[1-9]|[12]\\d|3[01])']
const KOREAN_DAY = `내일|모레|[${WEEKDAY_LETTERS}]요일|(?:\\d{2,4}년_)?\\d{1,2}월_\\d{1,2}일|\\d{4}[./-]_\\d{1,2}[./-]_\\d{1,2}\\.?`
const KOREAN_DATE = `${KOREAN_DAY}|오늘|낼(?:모레)?|글피|올해|내년|(?:(?:이번|다음|다다음|담)_)?주말|(?:이번|다음|다다음|담)_(?:주(?: [${WEEKDAY_LETTERS}])?|달)|[${WEEKDAY_LETTERS}]욜|\\d{1,2}일|[\\d한두일이삼]{1,2}_(?:주일?|달|개월)_[뒤후]`
const ENGLISH_DAY = `tomorrow|(?:${WEEKDAY}|tues|weds|thurs?)s?\\.?(?:[-–/]${WEEKDAY})?|(?:${MONTH}|sept)\\.? ${DAY}(?:[-–]\\d{1,2}|,? 20\\d{2})?|${DAY} ${MONTH}|${IN_YEAR}/${IN_MONTH}`
const ENGLISH_DATE = `${ENGLISH_DAY}|today|(?:this|next) (?:week|month|year)|week(?:end|day)s?|in \\w+ (?:week|month)s?`
const DATE = `(?:${KOREAN_DATE}|${ENGLISH_DATE})(?![a-z])`
/** Dates only where one is expected: 30/12/2026, 12. 30., "the 5th" and 토. "Release 1.2" has none. */
const SHORT_DATE = `(?:${IN_YEAR}/${IN_MONTH}|${IN_MONTH}/${IN_YEAR})(?:/\\d{2,4})?|(?<![a-z] )(?:${IN_YEAR}\\._${IN_MONTH}|${IN_MONTH}\\.${IN_YEAR})(?:\\.\\d{2,4}|\\.)?|(?:the|${WEEKDAY}) ${DAY}|[월화수목금토](?:[~\\-–/·][${WEEKDAY_LETTERS}])*|월수금|화목|평일`
const PART_OF_DAY = 'morning|afternoon|evening|night'
const ON_WEEKDAY = `_\\([${WEEKDAY_LETTERS}](?:요일)?\\)`
const PARTICLE = `까지|부터|마다|에|날|아침|점심|저녁|밤|오전|오후|,| (?:${PART_OF_DAY})|${ON_WEEKDAY}`

const changesDate = new RegExp(
  spaced(
    `(?<![^\\s~\\-–—'’]|[a-z]-)(?:${PREPOSITION}|last|past|~|지난|저번|이번|다음|(?:돌아)?오는|(?:이번|다음|다다음|담|지난|저번)_주|[가-힣]째(?:_주)?|(?:이번|다음|다다음|지난)_달|올해|내년|\\d{2,4}년|\\d{1,2}월|\\d박)_$`,
  ),
  'i',
)
const joinsBefore = new RegExp(
  spaced(
    `(?<!\\S)(?:${DATE}|${SHORT_DATE})(?:${ON_WEEKDAY})?(?:_[~\\-–—,·&]| (?:to|and|or|through|또는)|부터|에서|이?나|과|와|이?랑|하고)_$`,
  ),
  'i',
)
const joinsAfter = new RegExp(
  spaced(
    `^(?:_[~\\-–—,·&]_| (?:to|and|or|through|또는) )${DATE}|^ (?:${MONTH} ${DAY}|${DAY} ${MONTH})(?!\\S)|^ (?:까지|부터|이후|이전|이내)(?!\\S)`,
  ),
  'i',
)
const beginsWithDate = new RegExp(spaced(`^${DATE}(?:${PARTICLE})?(?!\\S)`), 'i')
const endsInDate = new RegExp(spaced(`(?<!\\S)(?:${DATE}|${SHORT_DATE})(?:${PARTICLE})?$`), 'i')
/** "Dinner Friday with Kim", but not "Confirm Friday dinner". */
const hasDay = new RegExp(
  spaced(
    `(?<!\\S)(?:(?:${KOREAN_DAY})(?:${PARTICLE})?(?!\\S)|(?:${ENGLISH_DAY}),? (?:[(@가-힣]|(?:with|at|in|to|from|near|for|${PART_OF_DAY})(?!\\S)))`,
  ),
  'i',
)
