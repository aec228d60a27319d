import type { ClipboardEvent, ReactNode } from 'react'
import { decodeBody } from '#shared/body/decode.ts'
import { type Block, isList, type List, type Mark, type TextNode } from '#shared/body/document.ts'
import './body.css'

interface BodyViewProps {
  body: string | null
  bodyDoc?: string | null
  className?: string
}

/** A read-only body. Its links aren't clickable, so that a click reaches the element around it. */
export function BodyView({ body, bodyDoc, className }: BodyViewProps) {
  const { doc } = decodeBody({ body, bodyDoc })
  if (!doc.content.length) return null
  return (
    <div className={className ? `body-view ${className}` : 'body-view'} onCopy={copyLines}>
      {doc.content.map(block)}
    </div>
  )
}

/** Copies one line for each block, as the editor does. By default, an empty line would stand between two. */
function copyLines(copy: ClipboardEvent<HTMLElement>): void {
  const selection = getSelection()!
  const range = selection.getRangeAt(0).cloneRange()
  // A hand that marks the last line often ends below it.
  if (!copy.currentTarget.contains(range.endContainer)) range.setEndAfter(copy.currentTarget.lastChild!)
  const around = range.commonAncestorContainer
  const part = range.cloneContents()
  const blocks = [...part.querySelectorAll('p, h3, h4, h5')]
  // A triple click selects up to the start of the next block.
  if (!blocks.at(-1)?.textContent) blocks.pop()?.remove()
  const text = blocks.map(({ textContent }) => textContent).join('\n')
  const isWhole = text.replace(/\s/g, '') === selection.toString().replace(/\s/g, '')
  if (!blocks.length || !isWhole) return

  const html = around instanceof HTMLElement && around.matches('ul, ol') ? around : copy.currentTarget
  const copied = html.cloneNode() as HTMLElement
  copied.style.whiteSpace = 'pre-wrap'
  copied.append(part)
  copy.clipboardData.setData('text/plain', text)
  // The editor's headings are h1 to h3.
  const raised = copied.outerHTML.replace(/(?<=<\/?h)[345]/g, level => String(Number(level) - 2))
  copy.clipboardData.setData('text/html', raised)
  copy.preventDefault()
}

function block(node: Block): ReactNode {
  const key = node.attrs.id
  if (isList(node)) return list(node)
  if (node.type === 'paragraph') return <p key={key}>{node.content ? inline(node.content) : <br />}</p>
  const Heading = (['h3', 'h4', 'h5'] as const)[node.attrs.level - 1]!
  return <Heading key={key}>{inline(node.content)}</Heading>
}

function list(node: List): ReactNode {
  const items = node.content.map(({ attrs, content: [paragraph, ...nested] }) => (
    <li key={attrs.id}>
      <p>{inline(paragraph.content)}</p>
      {nested.map(list)}
    </li>
  ))
  return node.type === 'bulletList' ? (
    <ul key={node.attrs.id}>{items}</ul>
  ) : (
    <ol key={node.attrs.id} start={node.attrs.start}>
      {items}
    </ol>
  )
}

const inline = (content: readonly TextNode[] = []): ReactNode =>
  content.map(({ text, marks = [] }, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: runs of text have no id
    <span key={index}>{marks.reduceRight<ReactNode>(marked, text)}</span>
  ))

function marked(content: ReactNode, mark: Mark): ReactNode {
  if (mark.type === 'link') return <span className="body-link">{content}</span>
  if (mark.type === 'bold') return <strong>{content}</strong>
  if (mark.type === 'italic') return <em>{content}</em>
  if (mark.type === 'code') return <code>{content}</code>
  return <mark className={`hl hl-${mark.attrs.color}`}>{content}</mark>
}
