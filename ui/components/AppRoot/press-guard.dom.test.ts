import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { usePressGuard } from './usePressGuard.ts'

let scope = effectScope()
let pressed: string[] = []
let under: Element | null = null
let hand = 0
let finger = false

beforeEach(() => {
  vi.useFakeTimers({ now: performance.now() })
  document.elementFromPoint = () => under
  scope = effectScope()
  scope.run(usePressGuard)
  pressed = []
  finger = false
})
afterEach(() => {
  document.body.replaceChildren()
  scope.stop()
  vi.useRealTimers()
})

/** Buttons that stand beside each other, at 100, 200 … */
function add(name: string, place: number, parent: Element = document.body): HTMLButtonElement {
  const button = document.createElement('button')
  button.ariaLabel = name
  button.setAttribute('aria-label', name)
  button.addEventListener('click', () => pressed.push(button.getAttribute('aria-label')!))
  put(button, place)
  parent.append(button)
  return button
}
const put = (element: Element, place: number) =>
  (element.getBoundingClientRect = () => new DOMRect(place * 100, 0, 50, 20))

/** `late`: so long the window was busy before it heard of it. */
function tell(element: Element, type: string, detail = 0, late = 0): void {
  const place = { clientX: hand, clientY: 10, detail }
  const event = new MouseEvent(type, { ...place, bubbles: true, cancelable: true })
  Object.defineProperty(event, 'timeStamp', { value: performance.now() - late })
  if (finger) Object.defineProperty(event, 'pointerType', { value: 'touch' })
  element.dispatchEvent(event)
}
function point(element: Element, at = element.getBoundingClientRect().x + 10): void {
  hand = at
  tell(element, 'pointerover')
  under = element
  tell(element, 'pointermove')
}
/** `count`: as the system counts presses that follow each other at one place. Gives what they did. */
function press(element: Element, count = 1, late = 0): string[] {
  for (const type of ['pointerdown', 'mousedown', 'click'])
    tell(element, type, type === 'pointerdown' ? 0 : count, late)
  return pressed.splice(0)
}
/** Something comes under the pointer by itself, of which the browser tells as if the pointer had come. */
function slide(element: Element): void {
  under = element
  tell(element, 'pointerover')
}
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test.each([
  { was: 'Stop', is: 'Send', after: 100, does: [] },
  { was: 'Stop', is: 'Send', after: 700, does: ['Send'] },
  // Pressed before, and heard late.
  { was: 'Stop', is: 'Send', after: 700, late: 500, does: [] },
  // The same one, drawn anew.
  { was: 'Stop', is: 'Stop', after: 100, does: ['Stop'] },
  { was: 'Inbox, 1 new', is: 'Inbox, 2 new', after: 100, does: ['Inbox, 2 new'] },
])('$was that has become $is $after ms ago: $does', async ({ after, does, is, late = 0, was }) => {
  for (const isSameButton of [true, false]) {
    const place = document.body.appendChild(document.createElement('div'))
    let button = add(was, 1, place)
    const other = add('Other', 3)
    point(other)
    await wait(2000)
    if (isSameButton) button.setAttribute('aria-label', is)
    else {
      button.remove()
      button = add(is, 1, place)
    }
    await wait(after)
    point(button)
    expect(press(button, 1, late)).toEqual(does)
    // Never twice.
    await wait(300)
    expect(press(button)).toEqual([is])
    await wait(4000)
  }
})

test.each([true, false])(
  'a button that says something else where the hand has gone counts: %s',
  async isByHand => {
    const button = add('Unstage change', 1)
    button.toggleAttribute('data-by-hand', isByHand)
    point(button)
    await wait(2000)
    button.setAttribute('aria-label', 'Stage change')
    put(button, 4)
    point(button)
    await wait(100)
    expect(press(button)).toEqual(isByHand ? ['Stage change'] : [])
  },
)

test('what somebody has asked for counts at once', async () => {
  const place = document.body.appendChild(document.createElement('div'))
  const more = add('More', 1, place)
  point(more)
  press(more)
  more.remove()
  const item = add('Rename', 2, place)
  await wait(100)
  point(item)
  expect(press(item)).toEqual(['Rename'])
  // Who has sent something by key can stop it.
  await wait(2000)
  const keys = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })
  document.body.dispatchEvent(keys)
  item.setAttribute('aria-label', 'Stop')
  await wait(100)
  point(item, 220)
  expect(press(item)).toEqual(['Stop'])
  // Keys press without a pointer.
  item.setAttribute('aria-label', 'Send')
  item.click()
  expect(pressed).toEqual(['Send'])
})

/** Something grave, in place of what was asked before. */
function ask(): HTMLButtonElement {
  document.querySelector('section')?.remove()
  const question = document.body.appendChild(document.createElement('section'))
  question.dataset.grave = ''
  return add('Allow', 1, question)
}
test('a question that nobody has read is answered by no press, also when it follows another', async () => {
  point(add('Other', 4))
  await wait(2000)
  const first = ask()
  await wait(600)
  point(first)
  expect(press(first)).toEqual([])
  await wait(500)
  expect(press(first)).toEqual(['Allow'])
  const next = ask()
  for (const pause of [300, 300, 300]) {
    await wait(pause)
    expect(press(next)).toEqual([])
  }
  await wait(300)
  expect(press(next)).toEqual(['Allow'])
})

test('a finger answers a question that it has gone to at once, but not the next one in its place', async () => {
  finger = true
  await wait(2000)
  const first = ask()
  hand = 110
  await wait(100)
  expect(press(first)).toEqual(['Allow'])
  const next = ask()
  for (const pause of [300, 300, 300]) {
    await wait(pause)
    expect(press(next)).toEqual([])
  }
  await wait(300)
  expect(press(next)).toEqual(['Allow'])
})

test('a press is left out on what has slid into the way of a hand, and on what follows it there', async () => {
  const [first, second] = [add('First', 1), add('Second', 2)]
  point(first)
  await wait(1000)
  document.body.prepend(document.createElement('p'))
  put(first, 2)
  put(second, 3)
  await wait(100)
  point(first)
  expect(press(first)).toEqual([])
  await wait(1000)
  point(second)
  expect(press(second)).toEqual(['Second'])

  // Who turns the wheel knows that it moves.
  await wait(1000)
  tell(second, 'wheel')
  put(second, 5)
  await wait(100)
  point(second)
  expect(press(second)).toEqual(['Second'])

  // Nor on what comes under a hand that rests.
  await wait(1000)
  slide(first)
  await wait(200)
  expect(press(first)).toEqual([])
})

test('a finger, whose way nobody sees, presses nothing that has just slid to where it comes down', async () => {
  vi.spyOn(globalThis, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList)
  scope.stop()
  scope = effectScope()
  scope.run(usePressGuard)
  const [first, second] = [add('First', 1), add('Second', 2)]
  hand = 210
  await wait(10_000)
  document.body.prepend(document.createElement('p'))
  put(first, 2)
  put(second, 3)
  await wait(100)
  expect(press(first)).toEqual([])
  await wait(600)
  expect(press(first)).toEqual(['First'])
  vi.restoreAllMocks()
})

/** A task on its board. */
function addCard(name: string, place: number): HTMLElement {
  const card = document.createElement('div')
  card.innerHTML = `<div role="group" tabindex="0" data-task-card="${name}">${name}</div>`
  put(card.firstElementChild!, place)
  return document.body.appendChild(card).firstElementChild as HTMLElement
}
test.each([
  ['row', add],
  ['card', addCard],
])('no menu opens for a %s that has just slid under the hand', async (_, make) => {
  const opened = vi.fn()
  const [first, second] = [make('First', 1), make('Second', 2)]
  for (const row of [first, second]) row.addEventListener('contextmenu', opened)
  const openMenu = (row: Element) => {
    tell(row, 'pointerdown')
    row.dispatchEvent(new MouseEvent('contextmenu', { button: 2, bubbles: true }))
  }
  point(first)
  await wait(2000)
  slide(second)
  await wait(200)
  openMenu(second)
  expect(opened).not.toHaveBeenCalled()
  await wait(400)
  openMenu(second)
  expect(opened).toHaveBeenCalledOnce()
})

test('the words of a box are as good as the box, and move with it', async () => {
  const label = document.body.appendChild(document.createElement('label'))
  const box = label.appendChild(document.createElement('input'))
  box.type = 'checkbox'
  put(box, 1)
  put(label, 2)
  point(add('Other', 4))
  await wait(2000)
  document.body.append(document.createElement('p'))
  await wait(300)
  point(label)
  press(label)
  expect(box.checked).toBe(true)
  const below = add('Below', 3)
  await wait(2000)
  document.body.append(document.createElement('p'))
  put(label, 3)
  put(below, 5)
  await wait(100)
  point(label)
  press(label)
  expect(box.checked).toBe(true)
  // Where nothing stood before, nobody can have meant that.
  await wait(2000)
  document.body.append(document.createElement('p'))
  put(label, 7)
  await wait(100)
  point(label)
  press(label)
  expect(box.checked).toBe(false)
})

test.each([
  { was: ['opening hours', 'now'], is: ['opening hours', '1m'], counts: true },
  { was: ['opening hours', 'needs input'], is: ['opening hours', 'done'], counts: true },
  { was: ['opening hours', 'now'], is: ['prices', 'now'], counts: false },
])('a row “$was” that says “$is” since a moment counts: $counts', async ({ counts, is, was }) => {
  const row = document.body.appendChild(document.createElement('button'))
  put(row, 1)
  const did = vi.fn()
  row.addEventListener('click', did)
  const texts = was.map(words => row.appendChild(document.createElement('span')).appendChild(new Text(words)))
  point(add('Other', 4))
  await wait(2000)
  texts.forEach((text, index) => (text.data = is[index]!))
  await wait(100)
  point(row)
  press(row)
  expect(did).toHaveBeenCalledTimes(counts ? 1 : 0)
})

test('what lay under a dialog can be pressed as soon as somebody has closed that', async () => {
  const open = add('Open', 1)
  point(open)
  press(open)
  await wait(1000)
  const dialog = document.createElement('div')
  dialog.role = 'dialog'
  document.body.append(dialog)
  slide(dialog)
  await wait(4000)
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  await wait(300)
  dialog.remove()
  slide(open)
  await wait(200)
  expect(press(open)).toEqual(['Open'])
})

test('the second half of a double click is for what the first one met', async () => {
  const rows = ['a', 'b', 'c'].map(file => {
    const row = document.body.appendChild(document.createElement('li'))
    row.append(file)
    return add(`Delete ${file}`, 1, row)
  })
  point(rows[0]!)
  expect([press(rows[0]!), press(rows[1]!, 2), press(rows[2]!, 3)]).toEqual([['Delete a'], [], ['Delete c']])
  // However the system counts.
  await wait(4000)
  expect([press(rows[0]!), press(rows[1]!)]).toEqual([['Delete a'], []])
  // Nor does a dialog take the third.
  await wait(4000)
  const dialog = document.createElement('div')
  dialog.role = 'dialog'
  press(rows[2]!)
  document.body.append(dialog)
  const yes = add('Yes', 1, dialog)
  expect([press(yes, 2), press(yes, 3)]).toEqual([[], []])
  await wait(800)
  expect(press(yes)).toEqual(['Yes'])
})

test('a second press on an answer with its number does nothing to what has come in its place', async () => {
  const allow = add('Allow', 1)
  allow.removeAttribute('aria-label')
  allow.innerHTML = '<span aria-hidden="true">1</span> Allow'
  const commit = add('Commit', 2)
  point(allow)
  await wait(1000)
  expect(press(allow)).toHaveLength(1)
  allow.remove()
  put(commit, 1)
  await wait(400)
  // The hand has moved a little: it isn't what slid under a resting one.
  point(commit, 118)
  expect(press(commit)).toEqual([])
  await wait(800)
  expect(press(commit)).toEqual(['Commit'])
})

test('the same button of the next thing is not pressed by who thinks that the first press did nothing', async () => {
  const pane = document.body.appendChild(document.createElement('div'))
  pane.dataset.subject = 'one'
  const approve = add('Approve', 1, pane)
  point(approve)
  expect(press(approve)).toEqual(['Approve'])
  await wait(800)
  pane.dataset.subject = 'two'
  await wait(1500)
  expect(press(approve)).toEqual([])
  await wait(500)
  expect(press(approve)).toEqual(['Approve'])
})

test.each([
  { heardAfter: 500, late: 0 },
  // The window was busy with the first one until then.
  { heardAfter: 1000, late: 700 },
])('an impatient second press closes no second pane, a later one does', async ({ heardAfter, late }) => {
  const close = (pane: string) => {
    const button = add('Close pane', 1)
    button.dataset.subject = pane
    return button
  }
  const [first, second] = [close('left'), close('right')]
  point(first)
  press(first)
  first.remove()
  await wait(heardAfter)
  expect(press(second, 1, late)).toEqual([])
  await wait(1000)
  press(second)
  second.remove()
  await wait(1000)
  expect(press(close('below'))).toEqual(['Close pane'])
})

test('where the name of a row stood, a press on the button that came with the pointer means the row', () => {
  const row = document.body.appendChild(document.createElement('li'))
  const title = row.appendChild(document.createElement('span'))
  const archive = add('Archive', 1, row)
  archive.dataset.explorerTreeAction = ''
  archive.addEventListener('click', event => event.stopPropagation())
  row.addEventListener('click', () => pressed.push('row'))
  for (const [place, does] of [
    [title, 'row'],
    [row, 'Archive'],
  ] as const) {
    hand = 900
    tell(document.body, 'pointermove')
    hand = 110
    tell(place, 'pointerover')
    tell(place, 'pointermove')
    slide(archive)
    expect(press(archive)).toEqual([does])
  }
})

test('what moved while the hand lay elsewhere has been seen since', async () => {
  const [first, second] = [add('First', 1), add('Second', 2)]
  point(first)
  // Somebody writes, and an agent beside them, too.
  for (let second = 0; second < 8; second++) {
    await wait(1000)
    document.body.prepend(document.createElement('p'))
    if (second === 5) put(first, 3)
  }
  put(second, 1)
  await wait(1000)
  hand = 900
  tell(document.body, 'pointermove')
  document.body.prepend(document.createElement('p'))
  await wait(250)
  point(second)
  expect(press(second)).toEqual(['Second'])
})

test('a button that its row shows anew under the pointer is the one that was there', async () => {
  const row = document.body.appendChild(document.createElement('div'))
  row.setAttribute('role', 'treeitem')
  row.tabIndex = -1
  row.textContent = 'Worktrees'
  const other = add('Other', 3)
  function show(): HTMLButtonElement {
    const button = add('New worktree', 1, row)
    button.setAttribute('data-explorer-tree-action', '')
    return button
  }
  const former = show()
  point(former)
  await wait(2000)
  point(other)
  // Everything is looked at now, and not again for a while.
  document.body.append('News')
  await wait(40)
  former.remove()
  await wait(450)
  const button = show()
  await wait(50)
  point(button)
  expect(press(button)).toEqual(['New worktree'])
})
