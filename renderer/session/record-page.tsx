// A session's record with the way back from the trash, laid over a window, for the tests of both.
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { TrashUndo } from '../ui/TrashUndo.tsx'
import { SessionRecordSection } from './SessionRecordSection.tsx'

function Owner({ id }: { id: string }) {
  const [binned, setBinned] = useState(false)
  return (
    <>
      <SessionRecordSection sessionId={id} onBinned={() => setBinned(true)} />
      {binned && <TrashUndo restore={() => orvanel.sessions.restore(id)} onDone={() => setBinned(false)} />}
    </>
  )
}

Object.assign(window, {
  showRecord(id: string) {
    const dialog = document.body.appendChild(document.createElement('dialog'))
    dialog.showModal()
    createRoot(dialog).render(<Owner id={id} />)
  },
})
