import { afterEach, describe, expect, test, vi } from 'vitest'
import { en } from './en.ts'
import { ko } from './ko.ts'
import { isUiLanguage, resolveLocale, setUiLocale, uiLocale } from './locale.ts'
import { refusal, refusalText } from './refusal.ts'
import { t, translate } from './translate.ts'
import { translateError } from './translate-error.ts'

afterEach(() => {
  setUiLocale('ko')
  vi.unstubAllGlobals()
})

const placeholders = (text: string) => [...new Set(text.match(/\{\w+\}/g))].sort()

test('both catalogues hold the same keys, with the same placeholders in every form', () => {
  expect(Object.keys(en)).toEqual(Object.keys(ko))
  const unlike = Object.entries(en).flatMap(([key, message]) => {
    const wanted = placeholders(ko[key as keyof typeof ko]).join()
    const forms: string[] = typeof message === 'string' ? [message] : [message.one, message.other]
    return forms.filter(form => placeholders(form).join() !== wanted)
  })
  expect(unlike).toEqual([])
})

test('any language tag leads to a language of the interface', () => {
  const cases = {
    'en-GB': 'en-GB',
    'EN-gb': 'en-GB',
    en: 'en-US',
    'en-AU': 'en-US',
    'en-Latn-GB': 'en-US',
    'ko-KR': 'ko',
    'fr-FR': 'ko',
    en_GB: 'ko',
    '': 'ko',
  }
  for (const [tag, locale] of Object.entries(cases)) expect(resolveLocale(tag), tag).toBe(locale)
  expect([undefined, null, 7].map(resolveLocale)).toEqual(['ko', 'ko', 'ko'])
  expect(isUiLanguage('en')).toBe(false)
})

test('a window speaks the language of its page, the main process that of its launch', () => {
  setUiLocale('en-GB')
  expect([uiLocale(), t('common.min')]).toEqual(['en-GB', ' min'])
  vi.stubGlobal('document', {})
  vi.stubGlobal('navigator', { language: 'ko-KR' })
  expect([uiLocale(), t('common.min')]).toEqual(['ko', '분'])
})

describe('a text', () => {
  test('takes the plural form of its count', () => {
    const days = (count: number | string) => translate('en-US', 'calendarView.days', { count })
    expect([1, '1', 0, 2.5, '1,000'].map(days)).toEqual([
      '1 day',
      '1 day',
      '0 days',
      '2.5 days',
      '1,000 days',
    ])
    expect(translate('ko', 'calendarView.days', { count: 1 })).toBe('1일')
    expect(translate('en-GB', 'repeat.unit.WEEKLY', { count: 1 })).toBe('week')
  })

  test.each([
    ['진행 중', '을'],
    ['검토', '를'],
    ['서울', '을'],
    ['봄호 3', '을'],
    ['봄호 2', '를'],
    ['Review', '를'],
  ])('has the particle that fits %s', (name, particle) => {
    expect(translate('ko', 'tags.deleteConfirm', { name, items: 1, images: 0, count: 1 })).toContain(
      `‘${name}’${particle} 지울까요?`,
    )
  })

  test('takes values as they are and keeps a placeholder without one', () => {
    expect(translate('en', 'states.deleteConfirm', { name: '{count} $&', count: 2 })).toBe(
      'Delete state “{count} $&” and move 2 unfinished tasks?',
    )
    // @ts-expect-error: the count is missing
    expect(translate('en', 'states.deleteConfirm', { name: 'A' })).toContain('move {count} unfinished')
    // @ts-expect-error: the parameters are missing
    expect(translate('en', 'calendarView.days')).toBe('{count} days')
    // @ts-expect-error: there is no such key
    expect(() => t('common.nonsense')).toThrow('common.nonsense')
  })
})

describe('a refusal', () => {
  test('is translated by the catalogue entry it was thrown from', () => {
    const { message } = refusal('couldNotFindTheVesk')
    for (const text of [message, `Error: ${message}`])
      expect(translateError(text, 'en-GB')).toBe('Could not find the Vesk.')
    expect(translateError(`Error: ${message}`)).toBe('Error: 베스크를 찾을 수 없습니다')
  })

  test('has a unique Korean sentence, by which its English one is found', () => {
    const sentences = Object.entries(ko).filter(([key]) => key.startsWith('errors.'))
    for (const [key, sentence] of sentences)
      expect(translateError(sentence, 'en')).toBe(en[key as 'errors.cardNotFound'])
  })

  test.each([
    [
      refusal('imageQuota', { required: '12.5', available: '3.0' }),
      'This image needs 12.5MiB. Available space: 3.0MiB.',
    ],
    [
      new Error(translate('ko', 'images.rateLimited', { time: '3:05:10 PM' })),
      'Uploads are paused. Try again after 3:05:10 PM.',
    ],
    [
      refusal('adoptionFileKept', { reason: refusalText('appMissing') }),
      'Your data was moved, but the earlier file could not be moved to backups/ (The program file was not found.). Pressing again repeats only that step.',
    ],
  ])('carries its values over, and translates them: %s', ({ message }, english) => {
    expect(translateError(message, 'en')).toBe(english)
  })

  test.each([
    '베스크를 찾을 수 없습니다.',
    '베스크를 찾을 수 없습니다 ',
    '이미지 저장 공간이 부족해요. 필요한 공간 12.5MB, 남은 공간 3.0MB',
    '',
  ])('stays as it came when its sentence is unknown: "%s"', message => {
    expect(translateError(message, 'en')).toBe(message)
  })
})
