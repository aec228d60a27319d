import { useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import { useKeptFocus } from '../ui/use-kept-focus.ts'
import { explain } from './use-account-requests.ts'

/** The confirmation that the main process expects, whatever the language of the window. */
const CONFIRMATION = '계정 삭제'

/** Exports the account's data, and deletes the account. */
export function useAccountData({ state, phase }: AccountStatus, setError: (error: string) => void) {
  const [working, setWorking] = useState(false)
  const [notice, setNotice] = useState('')
  const isDeleting = state === 'deleting'
  useKeptFocus(working)

  async function run(request: () => Promise<void>) {
    setError('')
    setNotice('')
    setWorking(true)
    try {
      await request()
    } catch (failure) {
      setError(explain(failure, t('accountControl.couldNotProcessAccountData')))
    }
    setWorking(false)
  }

  const remove = () => run(() => orvanel.account.deleteAccount(isDeleting ? '' : CONFIRMATION))

  // A deletion ends with a restart. If the panel finds one unfinished, it continues it, once.
  const resumed = useRef(false)
  useEffect(() => {
    if (!isDeleting || phase !== 'idle' || resumed.current) return
    resumed.current = true
    remove()
  })

  return {
    working,
    notice,
    remove,
    exportData: () =>
      run(async () => {
        const result = await orvanel.account.exportData()
        if (result.path) setNotice(exportNotice(result))
      }),
  }
}

type ExportResult = Awaited<ReturnType<typeof orvanel.account.exportData>>

function exportNotice({ hasSynced, pendingUploads }: ExportResult): string {
  const sentences = [t('accountControl.exportedTheDataOnThisDevice')]
  if (!hasSynced) sentences.push(t('accountControl.dataFromOtherDevicesMayNotHaveArrivedYet'))
  if (pendingUploads > 0) {
    sentences.push(
      t('accountControl.includedChangesWaitingToUpload', { count: pendingUploads, pendingUploads }),
    )
  }
  return `${sentences.join('')}\n${t('images.exportWarning')}`
}
