import { useEffect, useEffectEvent, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { AiUsage, BackgroundDraft, BackgroundPrompt } from '#shared/records/ai.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { useWrite } from '../ui/use-write.ts'

/** The pause between two checks of a running generation. */
const POLL_MS = 3000

/** The description, the credits and the last generation of a vesk's AI background; one action runs at a time. */
export function useGenerator(workspaceId: string, disabled: boolean) {
  const { backgroundAi } = orvanel
  const { busy, error, write } = useWrite()
  const [input, setInput] = useState<BackgroundPrompt | null>(null)
  const [inputDirty, setInputDirty] = useState(false)
  const [usage, setUsage] = useState<AiUsage | null>(null)
  const [draft, setDraft] = useState<BackgroundDraft | null>(null)

  useLocalDraft(t('drafts.appearance'), inputDirty ? { workspaceId, input } : null)

  function run(action: () => Promise<unknown>): void {
    if (!disabled) write(action)
  }

  /** Uses each answer that arrives, even when another fails. */
  async function load() {
    const answers = await Promise.allSettled([
      backgroundAi.context(workspaceId),
      backgroundAi.current(workspaceId),
      backgroundAi.usage(),
    ])
    const [suggested, stored, credits] = answers
    if (suggested.status === 'fulfilled') setInput(suggested.value)
    if (stored.status === 'fulfilled' && stored.value) {
      setDraft(stored.value)
      setInput(stored.value.input)
    }
    if (credits.status === 'fulfilled') setUsage(credits.value)
    for (const answer of answers) if (answer.status === 'rejected') throw answer.reason
  }

  async function check() {
    setDraft(await backgroundAi.current(workspaceId))
    setUsage(await backgroundAi.usage())
  }

  const onOpen = useEffectEvent(() => run(load))
  useEffect(() => onOpen(), [])

  const onPoll = useEffectEvent(() => run(check))
  useEffect(() => {
    if (draft?.state !== 'pending' || draft.error || busy || disabled) return
    const timer = setTimeout(() => onPoll(), POLL_MS)
    return () => clearTimeout(timer)
  }, [draft, busy, disabled])

  return {
    input,
    usage,
    draft,
    busy,
    error,
    run,
    edit(change: Partial<BackgroundPrompt>) {
      if (!input) return
      setInput({ ...input, ...change })
      setInputDirty(true)
    },
    create() {
      if (!input || !usage) return
      run(async () => {
        setDraft(await backgroundAi.generate(workspaceId, input, usage.quote))
        setInputDirty(false)
        setUsage(await backgroundAi.usage())
      })
    },
    refresh: () =>
      run(async () => {
        if (!input) setInput(await backgroundAi.context(workspaceId))
        await check()
      }),
  }
}
