import DOMPurify from 'dompurify'
import { Marked, type MarkedExtension, Renderer, type TokenizerAndRendererExtension, Tokenizer } from 'marked'
import { parseAppLink } from '@shared/app-links.ts'
import { emojiForShortCode, SHORT_CODE } from '../emoji/emoji-short-codes.ts'
import { truncateAtWord } from './text-excerpts.ts'

/** Base of relative links if the caller has none. */
const DEFAULT_BASE_ADDRESS = 'https://github.com/'
export type LinkResolver = (address: string) => string

const emojiExtension: TokenizerAndRendererExtension = {
  name: 'emojiShortCode',
  level: 'inline',
  start: source => source.search(SHORT_CODE),
  tokenizer(source) {
    const [raw, name] = new RegExp(`^${SHORT_CODE.source}`).exec(source) ?? []
    const emoji = name && emojiForShortCode(name)
    return emoji ? { type: 'emojiShortCode', raw: raw!, emoji } : undefined
  },
  renderer: token => token.emoji as string,
}
/** The four ways in which agents delimit a formula. */
const FORMULA =
  /^(?:\$\$[^`$]{1,5000}\$\$|\$(?!\s)[^`$\n]{1,500}(?<![\s\\])\$(?!\d)|\\\([^`\n]{1,500}?\\\)|\\\[[^`]{1,5000}?\\\])/
/** Tells a formula from prices, variables of a shell and escaped brackets. */
const FORMULA_SIGN = /\\[a-z{},;!]|\^|_\{/i
/** Shows a formula as it was written. Markdown would drop its backslashes, and so change it. */
const formulaExtension: TokenizerAndRendererExtension = {
  name: 'formula',
  level: 'inline',
  start: source => source.search(/\$|\\[([]/),
  tokenizer(source) {
    const [raw] = FORMULA.exec(source) ?? []
    return raw && FORMULA_SIGN.test(raw) ? { type: 'formula', raw } : undefined
  },
  renderer: ({ raw }) => escapeHtml(raw).replaceAll('\n', '<br>'),
}
/** Maximum depth of nested lists, quotes and emphasis. Deeper ones stay text, because each level multiplies the parser's time. */
const DEEPEST = 30
let depth = 0
function readWithin<T>(read: () => T): T | undefined {
  if (depth >= DEEPEST) return undefined
  depth++
  try {
    return read()
  } finally {
    depth--
  }
}
const NESTING = /^ {0,3}(?:[*+>-]|\d{1,9}[.)])/
/**
 * Nested blocks are parsed again for each block around them. This limits the total length, because a long text would block the
 * page.
 */
const FREE = 1_000_000
let left = 0
function readBlock<T>(source: string, read: () => T): T | undefined {
  if (!NESTING.test(source)) return undefined
  if (!depth) left = Math.max(FREE, 3 * source.length)
  left -= source.length
  return left < 0 ? undefined : readWithin(read)
}
const usual = Tokenizer.prototype
const options: MarkedExtension = {
  gfm: true,
  breaks: true,
  async: false,
  tokenizer: {
    list(source) {
      return readBlock(source, () => usual.list.call(this, source))
    },
    blockquote(source) {
      return readBlock(source, () => usual.blockquote.call(this, source))
    },
    emStrong(...source) {
      return readWithin(() => usual.emStrong.apply(this, source))
    },
    del(...source) {
      return readWithin(() => usual.del.apply(this, source))
    },
  },
  renderer: {
    /** The sanitizer removes classes, so the language of a code block is stored in `type`, which it keeps. */
    code(token) {
      return Renderer.prototype.code.call(this, token).replace(' class="language-', ' type="')
    },
  },
}

/** Whether HTML in the text is rendered or shown as text. */
export type MarkdownMode = 'allow' | 'escape'
const parsers: Record<MarkdownMode, Marked> = {
  allow: new Marked(options, { extensions: [emojiExtension, formulaExtension] }),
  escape: new Marked(options, {
    extensions: [emojiExtension, formulaExtension],
    // Without an HTML token, the parser treats a tag as text.
    tokenizer: { html: () => undefined, tag: () => undefined },
  }),
}
export const markdownParser = (mode: MarkdownMode): Marked => parsers[mode]

const ELEMENTS =
  'a abbr b blockquote body br caption cite code col colgroup dd del details div dl dt em figcaption figure h1 h2 h3 h4 h5 h6 hr i img input ins kbd li mark ol p pre q s samp small span strong sub summary sup table tbody td tfoot th thead tr u ul var wbr'
const ATTRIBUTES = 'align alt checked disabled href open src start title type'
const SANITIZER = {
  ALLOWED_TAGS: ELEMENTS.split(' '),
  ALLOWED_ATTR: ATTRIBUTES.split(' '),
  ALLOW_ARIA_ATTR: false,
  ALLOW_DATA_ATTR: false,
  ALLOW_UNKNOWN_PROTOCOLS: false,
  ALLOWED_URI_REGEXP: /^(?:https?:|mailto:|orvo:|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i,
  RETURN_DOM: true,
} as const

function escapeHtml(text: string): string {
  const names: Record<string, string> = { '&': 'amp', '<': 'lt', '>': 'gt', '"': 'quot', "'": '#39' }
  return text.replace(/[&<>"']/g, sign => `&${names[sign]};`)
}

/** Makes an allowed URL absolute and removes any other. Returns whether one is left. */
function checkAddress(
  element: Element,
  attribute: 'href' | 'src',
  base: string,
  resolveLink: LinkResolver | undefined,
): boolean {
  const value = element.getAttribute(attribute)
  if (!value) return false
  if (attribute === 'href' && parseAppLink(value)) {
    element.setAttribute(attribute, value.trim())
    return true
  }
  const address = URL.parse(resolveLink?.(value) ?? value, base)
  if (address && /^(?:https?|mailto):$/.test(address.protocol)) {
    element.setAttribute(attribute, address.href)
    return true
  }
  element.removeAttribute(attribute)
  return false
}

function markExternalLink(anchor: Element): void {
  anchor.setAttribute('data-external-link', '')
  anchor.setAttribute('target', '_blank')
  anchor.setAttribute('rel', 'noopener noreferrer nofollow')
}

/**
 * Replaces images by links with their host, except for trusted URLs. Loading an image sends its URL, and a manipulated agent
 * could hide a secret in it.
 */
export function replaceForeignPictures(
  root: Element,
  isTrusted: (address: string) => boolean = () => false,
): void {
  for (const image of root.querySelectorAll('img[src]')) {
    const address = image.getAttribute('src')!
    if (isTrusted(address)) continue
    const isInLink = image.closest('a') !== null
    const shown = root.ownerDocument.createElement(isInLink ? 'span' : 'a')
    shown.textContent = `${image.getAttribute('alt')?.trim() || 'Picture'} (${URL.parse(address)?.host ?? ''})`
    if (!isInLink) {
      shown.setAttribute('href', address)
      markExternalLink(shown)
    }
    image.replaceWith(shown)
  }
}

/**
 * Removes unsafe links, images and inputs, and marks external links. `keepLink` returns true for links that it handles itself.
 */
export function rewriteSanitizedMarkdown(
  root: Element,
  base: string = DEFAULT_BASE_ADDRESS,
  resolveLink?: LinkResolver,
  keepLink?: (anchor: HTMLAnchorElement) => boolean,
): void {
  for (const image of root.querySelectorAll('img'))
    if (!checkAddress(image, 'src', base, resolveLink)) image.remove()
  for (const input of root.querySelectorAll('input')) {
    if (input.type !== 'checkbox') {
      input.remove()
      continue
    }
    input.setAttribute('disabled', '')
    input.setAttribute('aria-label', input.hasAttribute('checked') ? 'Done' : 'Not done')
  }
  for (const anchor of root.querySelectorAll('a')) {
    if (keepLink?.(anchor)) continue
    if (!checkAddress(anchor, 'href', base, resolveLink)) {
      anchor.replaceWith(...anchor.childNodes)
      continue
    }
    markExternalLink(anchor)
  }
}

/** The sanitized DOM of a text; null for an empty text or without a document. */
export function buildSafeMarkdown(text: string, mode: MarkdownMode): HTMLElement | null {
  if (!text.trim() || typeof document === 'undefined' || !DOMPurify.isSupported) return null
  const html = parsers[mode].parse(text) as string
  return DOMPurify.sanitize(html, SANITIZER) as HTMLElement | null
}

function toLine(root: HTMLElement | null, text: string): string {
  for (const part of root?.querySelectorAll('br, div, p, summary, td, th') ?? []) part.after(' ')
  return (root?.textContent ?? text).replace(/\s+/g, ' ').trim()
}
/** The text without markup, in a single line. HTML tags stay, as a person or an agent may have written about them. */
export const markdownToLine = (text: string): string => toLine(buildSafeMarkdown(text, 'escape'), text)

/** Only this many characters are parsed for the first words. */
const PARSED_FOR_EXCERPT = 20_000
/** The first words of a description, without markup, HTML tags and headings. */
export function markdownToExcerpt(text: string, maximum = 240): string {
  const root = buildSafeMarkdown(text.slice(0, PARSED_FOR_EXCERPT), 'allow')
  for (const heading of root?.querySelectorAll('h1, h2, h3, h4, h5, h6') ?? []) heading.remove()
  return truncateAtWord(toLine(root, text), maximum)
}

export function renderSafeMarkdown(text: string | null | undefined, mode: MarkdownMode = 'allow'): string {
  if (!text?.trim()) return ''
  if (typeof document === 'undefined' || !DOMPurify.isSupported) return escapeHtml(text)
  const root = buildSafeMarkdown(text, mode)
  if (!root) return ''
  rewriteSanitizedMarkdown(root)
  replaceForeignPictures(root)
  return root.innerHTML
}
