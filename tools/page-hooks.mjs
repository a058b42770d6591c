// Finds changed prototypes and additional key listeners on the window, as these affect keys and calls everywhere in the page. Also
// finds shortcuts that don't work on keyboards of another script.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { sources } from './import-directions.mjs'
import { root } from './root.mjs'

const WINDOW_KEYS = 'ui/commands/shortcuts/window-keys.ts'
const EVENT_KEY = 'ui/settings/shortcuts/event-key.ts'
/** A comparison of `event.key` with one character: directly, in a list, or after a change of its case. */
const COMPARED_KEY =
  /\bkey(?:\.to\w+Case\(\))?\s*[!=]==\s*'[^\s'*]'|\[[^\]]*'[^\s']'[^\]]*\]\.includes\((?:\w+\.)?key\)|\bkey\.to\w+Case\(|\bNumber\((?:\w+\.)?key\)/g
const TESTED_KEY = /\/((?:[^/\\\n]|\\.)+)\/([a-z]*)\.test\((?:\w+\.)?key\)/g
const CHARACTERS = [...'abcdefghijklmnopqrstuvwxyz0123456789']
/** Whether an expression fits some letters or digits, but not all. All are meant where somebody types text. */
function fitsSome([, source, flags]) {
  const fitting = CHARACTERS.filter(character => new RegExp(source, flags).test(character))
  return fitting.length > 0 && fitting.length < CHARACTERS.length
}
const PROTOTYPE =
  /\b[A-Z]\w*\.prototype(?:\.\w+|\[[^\]]+\])\s*=(?!=)|\b(?:defineProperty|defineProperties|assign)\(\s*\w+\.prototype/g
const LISTENER = /((?:\)|[\w.?])*\.)?\b(addEventListener|useEventListener)(?:<[^(]*>)?\(/g
const PAGE = /^(?:(?:window|globalThis|self|document|body|documentElement)(?:\??\.|$))+$/

/** The first two arguments of a call; `from` is the position after its opening bracket. */
function readArguments(text, from) {
  const found = ['']
  let depth = 0
  for (let at = from; at < text.length && found.length < 3; at++) {
    if (depth === 0 && text[at] === ')') break
    if ('([{'.includes(text[at])) depth++
    else if (')]}'.includes(text[at])) depth--
    if (depth === 0 && text[at] === ',') found.push('')
    else found[found.length - 1] += text[at]
  }
  return found.slice(0, 2).map(argument => argument.trim())
}
function hearsKeysOfPage(text, { 0: call, 1: receiver, 2: name, index }) {
  const [first, second] = readArguments(text, index + call.length)
  const isNamedFirst = name === 'addEventListener' || /^['"[]/.test(first)
  const target =
    name === 'addEventListener'
      ? receiver?.replace(/\??\.$/, '')
      : isNamedFirst
        ? null
        : first.replace(/^\(\) => /, '')
  const names = isNamedFirst ? first : second
  if (target && !PAGE.test(target)) return false
  if (!/^\w+$/.test(names)) return /['"]keydown['"]/.test(names)
  // The event names are in the loop over them, or elsewhere in the file.
  const [, ...loops] = text.slice(0, index).split(new RegExp(`\\b${names}\\s+of\\b`))
  return /['"]keydown['"]/.test(loops.at(-1) ?? text)
}

export function findPageHooks() {
  const found = []
  for (const file of sources('ui')) {
    if (file.endsWith('.test.ts') || file === WINDOW_KEYS) continue
    const text = readFileSync(join(root, file), 'utf8')
    const tell = ({ index }, fault) =>
      found.push(`${file}:${text.slice(0, index).split('\n').length} ${fault}`)
    if (file !== EVENT_KEY && /KeyboardEvent|GuestKeys|keydown/.test(text)) {
      const compared = [...text.matchAll(COMPARED_KEY), ...[...text.matchAll(TESTED_KEY)].filter(fitsSome)]
      for (const match of compared)
        tell(match, `compares event.key with a letter, which other scripts don't type: see ${EVENT_KEY}`)
    }
    for (const match of text.matchAll(PROTOTYPE)) tell(match, 'changes a prototype of the page')
    for (const match of text.matchAll(LISTENER))
      if (hearsKeysOfPage(text, match)) tell(match, `listens to the window's keys: ${WINDOW_KEYS} does that`)
  }
  return found
}
