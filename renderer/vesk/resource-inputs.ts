import { useEffect, useRef, useState } from 'react'
import { logFailure } from '#shared/log.ts'
import { type ResourceView, targetHere, type WorkspaceView } from '#shared/records/workspace.ts'
import { failureText } from '../ui/ipc-error.ts'
import { useAddField } from '../ui/use-add-field.ts'
import type { ErrorLine } from './use-error-line.ts'

/** The launch arguments for this device. */
export const argsHere = (resource?: ResourceView): string => (resource && targetHere(resource).args) ?? ''

/** The argument that opens a browser with one of its profiles. */
export const profileArg = (dir: string): string =>
  `--profile-directory=${dir.includes(' ') ? `"${dir}"` : dir}`

/** The label for a page: its host name, or the typed text if it has none. */
const urlLabel = (text: string): string => URL.parse(text)?.hostname.replace(/^www\./, '') || text

interface ResourceInputsDeps {
  workspace: WorkspaceView
  errorLine: ErrorLine
  onAddResource: (resource: { kind: 'url'; target: string; label: string }) => Promise<void>
  onSetResourceArgs: (id: string, args: string) => Promise<void>
}

type ProfileChoice = Awaited<ReturnType<typeof orvanel.browser.profiles>>[number]

/** The two fields of a vesk's resources: a new address, and the launch arguments of an app. */
export function useResourceInputs({
  workspace,
  errorLine: { error, setError, guarded },
  onAddResource,
  onSetResourceArgs,
}: ResourceInputsDeps) {
  /** Why each refused address was refused. */
  const [refusals, setRefusals] = useState(new Map<string, string>())
  const url = useAddField({
    store(text) {
      const target = text.trim()
      return guarded(async () => {
        try {
          await onAddResource({ kind: 'url', target, label: urlLabel(target) })
        } catch (failure) {
          setRefusals(now => new Map(now).set(text, failureText(failure)))
          throw failure
        }
      })
    },
    error,
    fail: setError,
  })
  const urlRefusal = refusals.get(url.text ?? '') ?? null
  // The error disappears once the address is changed or removed.
  useEffect(() => () => setError(error => (error === urlRefusal ? '' : error)), [urlRefusal, setError])
  const [typedArgs, setArgs] = useState<{ id: string; text: string } | null>(null)
  const [profiles, setProfiles] = useState<ProfileChoice[]>([])
  const storing = useRef(new Set<string>())
  const profilesOf = useRef('')
  const find = (id?: string) => workspace.resources.find(resource => resource.id === id)
  // If the resource is removed elsewhere, its field disappears and must not block leaving.
  const args = find(typedArgs?.id) ? typedArgs : null

  /** Ignores a second submission of the same input, as by Enter and then leaving the field. */
  async function once(input: unknown, store: () => Promise<void>): Promise<boolean> {
    const key = JSON.stringify(input)
    if (storing.current.has(key)) return false
    storing.current.add(key)
    const stored = await guarded(store)
    storing.current.delete(key)
    return stored
  }

  function editArgs(resource: ResourceView) {
    setArgs({ id: resource.id, text: argsHere(resource) })
    setProfiles([])
    profilesOf.current = resource.id
    orvanel.browser
      .profiles(resource.localTarget ?? resource.target)
      .then(
        list => profilesOf.current === resource.id && setProfiles(list),
        logFailure('reading browser profiles'),
      )
  }

  async function submitArgs() {
    if (!args) return
    const { id, text } = args
    const stored = await once(args, async () => {
      if (text.trim() !== argsHere(find(id))) await onSetResourceArgs(id, text)
    })
    if (stored) setArgs(now => (now?.id === id && now.text === text ? null : now))
  }

  // Also clears the last error.
  const cancelArgs = () => guarded(async () => setArgs(null))

  const unsaved = url.unsaved !== '' || (args !== null && args.text !== argsHere(find(args.id)))
  return {
    url,
    /** Why the typed address was refused, or null. */
    urlRefusal,
    args,
    setArgs,
    editArgs,
    submitArgs,
    cancelArgs,
    profiles,
    unsaved,
  }
}

export type ResourceInputs = ReturnType<typeof useResourceInputs>
