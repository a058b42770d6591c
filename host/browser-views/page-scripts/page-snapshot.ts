/**
 * Describes a page as text, with a short reference for each interactive element. Runs in the page, so it can't use anything from
 * outside.
 */
export function pageSnapshot(refAttribute: string, maxChars: number, address: string | null): string {
  // Each role in the list becomes a selector of its own, such as `[role="tab"]`. The joined list
  // decides which elements get a ref.
  const USABLE = [
    'a[href], button, input, textarea, select, summary, [contenteditable=""], [contenteditable="true"]',
    ...'button link checkbox radio switch tab menuitem option textbox combobox'
      .split(' ')
      .map(role => `[role="${role}"]`),
    '[tabindex]:not([tabindex="-1"])',
  ].join(', ')
  // `walk` compares names in upper case, as the tag names of SVG elements are in lower case.
  const SKIPPED = /^(SCRIPT|STYLE|NOSCRIPT|TEMPLATE|SVG|IFRAME|HEAD)$/
  // Refs start again at e1 in each snapshot, so the old marks must go first; otherwise two
  // elements could have the same ref.
  for (const element of document.querySelectorAll(`[${refAttribute}]`)) element.removeAttribute(refAttribute)

  const lines = [`Page: ${document.title}`, `URL: ${address || location.href}`, '']
  let used = 0
  let refs = 0
  let isTruncated = false
  // The result has at most `max` characters including the ellipsis: with 160, a longer text keeps
  // 159.
  function clean(value: string | null | undefined, max = 160): string {
    const text = (value ?? '').replace(/\s+/g, ' ').trim()
    return text.length > max ? `${text.slice(0, max - 1)}…` : text
  }
  // The first line that exceeds the limit is replaced by a note, and later lines are dropped. With
  // a limit of 100 and 90 used, a line of 10 characters still fits, but one of 11 doesn't. The
  // extra 1 counts the line break; the three lines at the top aren't counted.
  function push(line: string): void {
    if (isTruncated) return
    isTruncated = used + line.length > maxChars
    lines.push(isTruncated ? '… (snapshot truncated)' : line)
    used += line.length + 1
  }
  // Looks at the element itself only. That is enough for `walk`, which doesn't enter hidden
  // elements.
  function isHidden(element: Element): boolean {
    if (element.getAttribute('aria-hidden') === 'true' || (element as HTMLElement).hidden) return true
    const { display, visibility } = getComputedStyle(element)
    return display === 'none' || visibility === 'hidden'
  }
  // Takes the first source that isn't blank, so the order of the list decides: explicit labels
  // come before the visible text, and the entered value comes last. The name is empty if there is
  // none.
  function nameOf(element: Element): string {
    const { labels, placeholder, value, innerText } = element as HTMLInputElement
    const named = (element.getAttribute('aria-labelledby') ?? '')
      .split(/\s+/)
      .map(id => (id && document.getElementById(id)?.textContent) || '')
    const sources = [
      element.getAttribute('aria-label'),
      named.join(' '),
      [...(labels ?? [])].map(label => label.textContent).join(' '),
      innerText,
      element.querySelector('img[alt]:not([alt=""])')?.getAttribute('alt'),
      element.getAttribute('title'),
      placeholder,
      // Passwords must not appear in the snapshot.
      (element as HTMLInputElement).type === 'password' ? '' : value,
    ]
    return clean(sources.find(text => typeof text === 'string' && text.trim()))
  }
  function roleOf(element: Element): string {
    const role = element.getAttribute('role')
    if (role) return role
    const type = (element as HTMLInputElement).type
    switch (element.tagName) {
      case 'A':
        return 'link'
      case 'SELECT':
        return 'select'
      case 'TEXTAREA':
        return 'textbox'
      case 'INPUT':
        if (type === 'checkbox' || type === 'radio') return type
        return /^(submit|button|reset)$/.test(type) ? 'button' : `textbox[${type}]`
      default:
        return (element as HTMLElement).isContentEditable ? 'textbox' : element.tagName.toLowerCase()
    }
  }
  // Sets the ref on the element, so that `locateElement` can find it later with the same attribute
  // name. A line looks like `[e3] checkbox "Remember me" checked`.
  function describe(element: Element): string {
    const ref = `e${++refs}`
    element.setAttribute(refAttribute, ref)
    const name = nameOf(element)
    const parts = [`[${ref}]`, roleOf(element)]
    if (name) parts.push(JSON.stringify(name))
    if (/^(INPUT|TEXTAREA|SELECT)$/.test(element.tagName)) {
      const { type, checked, value } = element as HTMLInputElement
      // The value is left out if it is already shown as the name. Passwords are left out here,
      // too.
      const shown = clean(value, 80)
      if (type === 'checkbox' || type === 'radio') parts.push(checked ? 'checked' : 'unchecked')
      else if (shown && type !== 'password' && shown !== name) parts.push(`value=${JSON.stringify(shown)}`)
    }
    if ((element as HTMLInputElement).disabled) parts.push('disabled')
    if (element.tagName === 'A' && element.hasAttribute('href'))
      parts.push(`→ ${clean((element as HTMLAnchorElement).href, 120)}`)
    return parts.join(' ')
  }
  function walk(element: Element): void {
    if (isTruncated || SKIPPED.test(element.tagName.toUpperCase()) || isHidden(element)) return
    // A usable element becomes a single line and its children aren't visited, as its name covers
    // their text. The body is exempt, or an editable body would reduce the whole page to one line.
    if (element !== document.body && element.matches(USABLE)) return push(describe(element))
    const [, level] = /^H([1-6])$/.exec(element.tagName) ?? []
    if (level) {
      // A heading is read as a whole, so that inline markup doesn't split it. Afterwards only the
      // outermost usable elements in it are listed: a button within a link of the heading gets no
      // line of its own.
      const text = clean(element.textContent, 200)
      if (text) push(`${'#'.repeat(Number(level))} ${text}`)
      // Headings often contain the only link to their subject.
      for (const inner of element.querySelectorAll(USABLE))
        if (
          !element.contains(inner.parentElement!.closest(USABLE)) &&
          inner.checkVisibility() &&
          !isHidden(inner)
        )
          push(describe(inner))
      return
    }
    // Collects the text between child elements. It is flushed before each child, so that lines
    // keep the order of the page: "Buy <b>now</b> please" gives three lines. Comment nodes are
    // passed over and don't split the text.
    let text = ''
    function flush(): void {
      const line = clean(text, 300)
      text = ''
      if (line) push(line)
    }
    for (const child of element.childNodes) {
      if (child instanceof Text) text += child.data
      else if (child instanceof Element) {
        flush()
        walk(child)
      }
    }
    flush()
  }
  // A page that consists only of frames has no body.
  if (document.body) walk(document.body)
  return lines.join('\n')
}
