import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it } from 'vitest'
import { encodeBody } from '#shared/body/envelope.ts'
import { BodyView } from './BodyView.tsx'

const drawn = (body: string | null, bodyDoc?: string | null) =>
  renderToStaticMarkup(<BodyView body={body} bodyDoc={bodyDoc} />).replace(/<\/?div[^>]*>/g, '')

it.each([
  [null, ''],
  ['\n ', ''],
  ['# a\n\n### b', '<h3><span>a</span></h3><p><br/></p><h5><span>b</span></h5>'],
  ['0. a\n   -', '<ol start="0"><li><p><span>a</span></p><ul><li><p></p></li></ul></li></ol>'],
])('draws the copy %j', (body, html) => {
  expect(drawn(body)).toBe(html)
})

it('shows highlight colours, and links that aren’t clickable', () => {
  const marks = [
    { type: 'highlight', attrs: { color: 'green' } },
    { type: 'italic' },
    { type: 'bold' },
    { type: 'link', attrs: { href: 'https://a.com' } },
  ]
  const content = [{ type: 'paragraph', content: [{ type: 'text', text: 'a', marks }] }]
  const { body, bodyDoc } = encodeBody({ type: 'doc', content })
  expect(drawn(body, bodyDoc)).toBe(
    '<p><span><span class="body-link"><strong><em><mark class="hl hl-green">a</mark></em></strong></span></span></p>',
  )
})
