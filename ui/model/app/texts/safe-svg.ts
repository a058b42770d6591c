/*
 * Runs markup through DOMPurify with a fixed list of drawing tags, then drops links that don't
 * start with `#`, and returns the first svg element as text, or an empty string if there is none.
 */
import DOMPurify from 'dompurify'

const DRAWING =
  'svg g path circle ellipse rect line polyline polygon defs lineargradient radialgradient stop clippath mask title desc symbol use'
const cleaned = new Map<string, string>()

/** Sanitizes an SVG from outside: only shapes are kept, nothing that runs scripts or loads files. */
export function sanitizeSvg(markup: string): string {
  const known = cleaned.get(markup)
  // An empty string is a stored result too, so the check is against undefined.
  if (known !== undefined) return known
  const root = DOMPurify.sanitize(markup, {
    ALLOWED_TAGS: DRAWING.split(' '),
    ADD_ATTR: ['href'],
    FORBID_ATTR: ['style'],
    RETURN_DOM: true,
  }) as HTMLElement
  for (const element of root.querySelectorAll('*'))
    for (const name of element.getAttributeNames()) {
      const value = element.getAttribute(name)!
      // The pattern has no start anchor, so it covers `xlink:href` as well as `href`.
      const isLink = /href$/i.test(name) && !value.startsWith('#')
      if (isLink || /url\(\s*['"]?(?!#)/i.test(value)) element.removeAttribute(name)
    }
  const svg = root.querySelector('svg')?.outerHTML ?? ''
  cleaned.set(markup, svg)
  return svg
}
