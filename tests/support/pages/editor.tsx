// A page with nothing but the editor, for tests that need a real browser.
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { BodyEditor, type BodyEditorHandle } from '#renderer/body/BodyEditor.tsx'
import { BodyView } from '#renderer/body/BodyView.tsx'

export interface EditorPage {
  show: (value: string, editable?: boolean) => void
  /** Shows a read-only body, given as markdown, above another text. */
  showCard: (body: string) => void
  /** The values passed to `onChange`. */
  changes: string[]
  opened: string[]
  /** Simulates a change of the body from elsewhere. */
  setValue: (value: string) => void
  handle: BodyEditorHandle | null
}

const editorPage: EditorPage = {
  changes: [],
  opened: [],
  handle: null,
  setValue: () => {},
  showCard: body =>
    root.render(
      <>
        <BodyView body={body} />
        <p>below</p>
      </>,
    ),
  show(value, editable = true) {
    Object.assign(editorPage, { changes: [], opened: [] })
    shown += 1
    root.render(<Owner key={shown} first={value} editable={editable} />)
  },
}
Object.assign(window, { editorPage, orvanel: { platform: 'windows' } })

const root = createRoot(document.body.appendChild(document.createElement('main')))
let shown = 0

function Owner({ first, editable }: { first: string; editable: boolean }) {
  const [value, setValue] = useState(first)
  editorPage.setValue = setValue
  return (
    <BodyEditor
      value={value}
      editable={editable}
      placeholder="…"
      ariaLabel="body"
      handle={handle => {
        editorPage.handle = handle
      }}
      onChange={key => {
        editorPage.changes.push(key)
        setValue(key)
      }}
      onOpenLink={address => editorPage.opened.push(address)}
    />
  )
}
