import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { Markdown } from './Markdown.tsx'

test.each([
  ['[docs](https://example.org/a)', 'href="https://example.org/a"'],
  ['<HTTP://EXAMPLE.ORG/>', 'href="HTTP://EXAMPLE.ORG/"'],
  ['| a |\n|---|\n| b<br>c |', '<td>b<br/>c</td>'],
  ['Steps:\n- open the page\n  and wait', '<li>open the page<br/>\nand wait</li>'],
  ['`a`\n`b`  \nc', '<p><code>a</code><br/>\n<code>b</code><br/>\nc</p>'],
  ['<table> is empty\nThen', 'is empty\n<br/>'],
  ['1. שלום', '<ol dir="auto"'],
  ['![a dot](data:image/png;base64,AAAA)', 'src="data:image/png;base64,AAAA"'],
])('%s shows %s', (text, attribute) => {
  expect(renderToStaticMarkup(<Markdown>{text}</Markdown>)).toContain(attribute)
})

test.each([
  ['[notes](file:///tmp/notes.txt)', 'notes'],
  ['[here](docs/a.md)', 'here'],
  ['[run](javascript:alert(1))', 'run'],
  ['![a spy](https://example.org/pixel.png)', 'a spy'],
  ['before <img src="https://example.org/pixel.png"> after', 'after'],
])('%s reaches nothing outside', (text, visible) => {
  const html = renderToStaticMarkup(<Markdown>{text}</Markdown>)
  expect(html).toContain(visible)
  expect(html).not.toMatch(/<[^>]*(?:href|src)=/)
})

test.each(['Wrap the <table> in a <div>', '<table> needs a caption', 'May I delete List<Item>?'])(
  '%s keeps its words',
  (text) => {
    const html = renderToStaticMarkup(<Markdown>{text}</Markdown>)
    expect(html.replaceAll('&lt;', '<').replaceAll('&gt;', '>')).toContain(text)
  },
)
