import { memo } from 'react'
import ReactMarkdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { cn } from '../lib/cn.ts'

interface MarkdownProps {
  readonly children: string
  /** In the size of a page to read, without its HTML. Elsewhere a tag is something that people and agents talk about. */
  readonly document?: boolean
  readonly className?: string | undefined
}

interface TextNode {
  readonly type: string
  readonly value?: string
  children?: TextNode[] | undefined
}

/** There is no other way to begin a new line in a table. */
function breakLines(node: TextNode): void {
  node.children = node.children?.map((child) => {
    breakLines(child)
    const isBreak = child.type === 'raw' && /^<br *\/?>$/i.test(child.value ?? '')
    return isBreak ? { type: 'element', tagName: 'br', properties: {}, children: [] } : child
  })
}

/** What stands on a line of its own was written so. Markdown would join it to the line before. */
function keepLines(node: TextNode): void {
  node.children = node.children?.flatMap((child) => {
    keepLines(child)
    const { type, value } = child
    if ((type !== 'text' && type !== 'html') || !value?.includes('\n')) return [child]
    const [first, ...others] = value.split('\n').map((line) => ({ type, value: line }))
    return [first!, ...others.flatMap((line) => [{ type: 'break' }, line])]
  })
}

const PLUGINS = [remarkGfm, () => keepLines]
/** Files are often wrapped by hand. */
const DOCUMENT_PLUGINS = [remarkGfm]
const HTML_PLUGINS = [() => breakLines]

const COMPONENTS: Components = {
  // The bridge hands web addresses to the system's browser.
  a: ({ href, children }) =>
    href ? (
      <a href={href} target="_blank" rel="noopener noreferrer" onClick={(event) => event.stopPropagation()}>
        {children}
      </a>
    ) : (
      // A press on a link that leads nowhere must not press what lies around it either.
      <a onClick={(event) => event.stopPropagation()}>{children}</a>
    ),
  ul: ({ node: _node, ...list }) => <ul dir="auto" {...list} />,
  table: ({ node: _node, ...table }) => <table dir="auto" {...table} />,
  blockquote: ({ node: _node, ...quote }) => <blockquote dir="auto" {...quote} />,
  // Numbers stand beside the list, where long ones need more room.
  ol: ({ node, ...list }) => {
    const last = (list.start ?? 1) - 1 + (node?.children.filter(({ type }) => type === 'element').length ?? 0)
    return (
      <ol dir="auto" {...list} style={last < 100 ? undefined : { paddingInlineStart: 12 + 8 * String(last).length }} />
    )
  },
  img: ({ src, alt }) => (src ? <img src={src} alt={alt} /> : <span>{alt}</span>),
}

/** Texts of agents and users. They may come from anywhere: HTML stays text, web links only, no pictures from outside. */
export const Markdown = memo(function Markdown({ children, document = false, className }: MarkdownProps) {
  return (
    <div className={cn('markdown', document && 'is-document', className)}>
      <ReactMarkdown
        remarkPlugins={document ? DOCUMENT_PLUGINS : PLUGINS}
        rehypePlugins={HTML_PLUGINS}
        skipHtml={document}
        components={COMPONENTS}
        urlTransform={safeUrl}
      >
        {children}
      </ReactMarkdown>
    </div>
  )
})

/** The address if it may be used there; an empty text leaves the element without one. */
function safeUrl(url: string, key: string): string {
  const allowed = key === 'src' ? /^(data|blob):/i : /^https?:\/\//i
  return allowed.test(url) ? url : ''
}
