/*
 * Declares the tools with which an agent opens, reads and operates browser panes. An agent gets a
 * pane's id from `browser_list`, and element refs from `browser_snapshot`, which the tools that
 * act on elements then take. The argument groups below are spread into the entries, so a change to
 * one reaches each tool that uses it. Nothing here carries out a call.
 */
import { FLAG, TEXT, type ClientToolSpec } from './tool-spec.ts'

/**
 * Never listed as required, because there is a default page. `browser_list` and `browser_open` go
 * without it, as they don't work on a chosen pane.
 */
const PAGE = {
  browser_id: {
    ...TEXT,
    description: 'From browser_list; without it the page that you have opened or changed last.',
  },
}
/**
 * Two ways to name an element, neither of them required by the schema. `browser_type` without both
 * types at the caret, and `browser_scroll` then scrolls the page.
 */
const ELEMENT = {
  ref: { ...TEXT, description: 'Such as "e12", from the newest browser_snapshot.' },
  selector: { ...TEXT, description: 'A CSS selector, when there is no ref.' },
}
/**
 * `as const` keeps the type as the literal 'number' instead of any string. Limits such as the
 * 60000 of `timeout_ms` stand only in the description, not as a bound in the schema.
 */
const NUMBER = { type: 'number' } as const

/** Tools with which agents use the browser panes, which the person sees as well. */
export const BROWSER_TOOLS = [
  {
    name: 'browser_list',
    description:
      'List the open browser panes and artifacts with their ids, addresses and titles. “last_used” marks the one that the person means by “this page”.',
  },
  {
    name: 'browser_open',
    description:
      'Open an address in a new browser pane beside the person, such as http://localhost:3000 of a server that runs here.',
    properties: { url: TEXT, new_tab: { ...FLAG, description: 'In a workspace tab of its own.' } },
    required: ['url'],
  },
  {
    name: 'browser_navigate',
    description:
      'Load another address in a browser pane, or go back, forward or reload. Opens a pane if you have none.',
    properties: {
      ...PAGE,
      url: { ...TEXT, description: 'With its scheme.' },
      action: { ...TEXT, enum: ['back', 'forward', 'reload'] },
    },
  },
  {
    name: 'browser_snapshot',
    description:
      'Read a page as text: its headings and words in order, with a ref for each link, button and field.',
    properties: PAGE,
  },
  {
    name: 'browser_click',
    description: 'Click an element of the page.',
    properties: { ...PAGE, ...ELEMENT },
  },
  {
    name: 'browser_type',
    description: 'Type text where the caret is, or into a field.',
    properties: {
      ...PAGE,
      ...ELEMENT,
      text: TEXT,
      clear: { ...FLAG, description: 'In place of what the field holds.' },
      submit: { ...FLAG, description: 'Press Enter afterwards.' },
    },
    required: ['text'],
  },
  {
    name: 'browser_press_key',
    description: 'Press a key in the page.',
    properties: { ...PAGE, key: { ...TEXT, description: 'Such as "Enter", "ArrowDown" or "ctrl+a".' } },
    required: ['key'],
  },
  {
    name: 'browser_scroll',
    description: 'Scroll the page, or an element in it.',
    properties: { ...PAGE, ...ELEMENT, delta_x: NUMBER, delta_y: { ...NUMBER, description: 'In pixels.' } },
  },
  {
    name: 'browser_evaluate',
    description: 'Run a JavaScript expression in the page and get its value.',
    properties: { ...PAGE, expression: TEXT },
    required: ['expression'],
  },
  {
    name: 'browser_wait_for',
    description: 'Wait until the page shows a text or holds an element; without either until it has loaded.',
    properties: {
      ...PAGE,
      text: TEXT,
      selector: TEXT,
      timeout_ms: { ...NUMBER, description: '10000 unless told, at most 60000.' },
    },
  },
  {
    name: 'browser_screenshot',
    description: 'Take a picture of the page.',
    properties: { ...PAGE, full_page: { ...FLAG, description: 'Also what is scrolled away.' } },
  },
  {
    name: 'browser_console_logs',
    description: 'Read what the page wrote to its console, with failed loads and crashes.',
    properties: { ...PAGE, clear: FLAG },
  },
] as const satisfies readonly ClientToolSpec[]
