import type { Act, DeskState, Entry } from './desk.ts'

export const style = `
  :root { color-scheme: light dark; font: 13px/20px system-ui, sans-serif; }
  main { display: grid; gap: 4px; }
  h2 { font: 600 12px/18px system-ui; margin: 8px 0 0; opacity: .7; }
  button { font: inherit; text-align: left; padding: 3px 8px; }
  p { margin: 0; white-space: pre-wrap; }
  input { font: inherit; padding: 3px 6px; }
  .row { display: flex; flex-wrap: wrap; gap: 4px; }
  .asked { display: grid; gap: 6px; padding: 8px; border: 1px solid; }
`

/** Runs in the desk's page at each change, so it can use only its argument. */
export function drawDesk(state: DeskState): void {
  const main = document.querySelector('main')!
  const text = JSON.stringify(state)
  if (main.dataset.state === text) return
  main.dataset.state = text

  const { act } = window as unknown as { act(act: Act): void }
  const make = <Name extends keyof HTMLElementTagNameMap>(name: Name, text = '', ...children: Node[]) => {
    const element = document.createElement(name)
    if (text) element.textContent = text
    element.append(...children)
    return element
  }
  const button = (label: string, action: () => void, disabled = false) => {
    const element = make('button', label)
    element.onclick = action
    element.disabled = disabled
    return element
  }
  const row = (...children: Node[]) => Object.assign(make('div', '', ...children), { className: 'row' })
  const titled = (title: string, children: Node[]) =>
    children.length ? [make('h2', title), ...children] : []
  const entry = (popped: boolean) => (entry: Entry) => {
    const element = button(
      `${entry.marked ? '• ' : ''}${entry.label || '—'}`,
      () => act({ do: 'menu', path: entry.path, popped }),
      !entry.enabled || !entry.acts,
    )
    element.style.marginLeft = popped ? `${entry.depth * 12}px` : ''
    return element
  }

  const asked = () => {
    if (!state.asked) return []
    const { kind, title = '', message = '', detail = '', buttons = ['OK'], defaultPath = '' } = state.asked
    const answer = (answer: Parameters<typeof act>[0] & { do: 'answer' }) => () => act(answer)
    const path = Object.assign(make('input'), { value: defaultPath, placeholder: '/path/to/file' })
    const choices =
      kind === 'message'
        ? buttons.map((label, response) => button(label, answer({ do: 'answer', answer: { response } })))
        : [
            path,
            button('OK', () => {
              const filePath = path.value.trim()
              act({ do: 'answer', answer: filePath ? { filePath, filePaths: [filePath] } : null })
            }),
            button('Cancel', answer({ do: 'answer', answer: null })),
          ]
    const texts = [title, message, detail].filter(Boolean).map(line => make('p', line))
    return [Object.assign(make('div', '', ...texts, row(...choices)), { className: 'asked' })]
  }

  main.replaceChildren(
    ...asked(),
    ...titled(
      'Menu bar',
      state.trays.map((title, at) =>
        row(
          button(title, () => act({ do: 'tray', at })),
          button('▾', () => act({ do: 'trayMenu', at })),
        ),
      ),
    ),
    ...(state.popped ?? []).map(entry(true)),
    ...titled(
      'Notifications',
      state.notifications.map(({ title, body }, at) =>
        button(`${title}\n${body}`, () => act({ do: 'notification', at })),
      ),
    ),
    ...titled('Menu', state.menu.map(entry(false))),
    ...titled(
      'Shortcuts',
      state.shortcuts.map(keys => button(keys, () => act({ do: 'press', accelerator: keys }))),
    ),
    ...titled('Computer', [
      row(
        ...['lock-screen', 'unlock-screen', 'suspend', 'resume'].map(event =>
          button(event, () => act({ do: 'power', event })),
        ),
      ),
    ]),
  )
}
