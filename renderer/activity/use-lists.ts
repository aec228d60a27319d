import { useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { useLeaveCheck } from '../navigation/use-leave-check.ts'
import { useLatest } from '../ui/use-latest.ts'
import { lines } from './format.ts'
import type { Activity } from './use-activity.ts'

const NAMES = ['excludedApps', 'excludedSites', 'contentOrigins'] as const

export type ListName = (typeof NAMES)[number]
export type Lists = ReturnType<typeof useLists>

type Texts = Record<ListName, string>

/** The lists that are typed with one entry per line. They're stored only by `save`; until then, they refuse a leave. */
export function useLists({ state, configure, idle, fail, clearError }: Activity) {
  const place = useRef<HTMLDivElement>(null)
  // The stored lists fill the texts once; later reads don't overwrite typing.
  const [saved, setSaved] = useState<Texts | null>(null)
  const [texts, setTexts] = useState<Texts>({ excludedApps: '', excludedSites: '', contentOrigins: '' })
  if (!saved && state) {
    const stored = Object.fromEntries(NAMES.map(name => [name, state.settings[name].join('\n')])) as Texts
    setSaved(stored)
    setTexts(stored)
  }
  const unsaved = saved ? NAMES.filter(name => entries(texts[name]) !== entries(saved[name])) : []
  useLocalDraft(t('settingsPanel.activity'), unsaved.length > 0 ? unsaved.map(name => texts[name]) : null)

  const refuses = useLatest(unsaved.length > 0)
  async function check() {
    const failure = await idle()
    if (!refuses.current) return null
    const reason = failure || t('workspaceDetail.saveOrCancelYourChanges')
    fail(reason)
    place.current?.querySelector('.is-unsaved')?.scrollIntoView({ block: 'nearest' })
    return reason
  }
  useLeaveCheck(check)

  return {
    /** The element that contains the lists' fields. */
    place,
    check,
    texts,
    isUnsaved: (...names: ListName[]) => names.some(name => unsaved.includes(name)),
    type: (name: ListName, text: string) => setTexts({ ...texts, [name]: text }),
    async save(names: readonly ListName[]) {
      const change = Object.fromEntries(names.map(name => [name, lines(texts[name])]))
      if (await configure(change)) setSaved(now => now && { ...now, ...pick(texts, names) })
    },
    cancel(names: readonly ListName[]) {
      clearError()
      if (saved) setTexts({ ...texts, ...pick(saved, names) })
    },
  }
}

const entries = (text: string) => lines(text).join('\n')

const pick = (texts: Texts, names: readonly ListName[]) =>
  Object.fromEntries(names.map(name => [name, texts[name]]))
