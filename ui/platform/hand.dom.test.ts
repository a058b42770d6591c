import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { askedAt, isWriting, keepKeyboard, keepTalking, noteTurning, untilHandsRest } from './hand.ts'

const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
function press(key: string, ctrlKey = false): void {
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey, bubbles: true }))
}
function write(selector: string): void {
  find(selector).focus()
  press('a')
}

beforeEach(() => {
  noteTurning()
  document.body.innerHTML = `<section data-pane-id="a"><textarea></textarea><button></button></section>
    <section data-pane-id="b"><textarea class="xterm-helper-textarea"></textarea></section>
    <aside data-shortcut-scope="aiRailPane"><textarea></textarea></aside>
    <div data-dismissable-layer tabindex="-1"></div>`
})

test.each([
  {
    name: 'a late pane',
    from: '[data-pane-id="a"] textarea',
    by: '[data-pane-id="b"] textarea',
    takes: false,
  },
  { name: 'a late prompt', from: '.xterm-helper-textarea', by: 'aside textarea', takes: false },
  { name: 'what belongs to the field', from: '[data-pane-id="a"] textarea', by: 'button', takes: true },
  { name: 'a dialog', from: 'aside textarea', by: '[data-dismissable-layer]', takes: true },
])('$name takes the keyboard from who writes: $takes', ({ from, by, takes }) => {
  write(from)
  find(by).focus()
  expect(document.activeElement).toBe(find(takes ? by : from))
})

test.each([
  { name: 'Enter', turn: () => press('Enter') },
  { name: 'Tab', turn: () => press('Tab') },
  { name: 'a key that leads elsewhere', turn: () => press('t', true) },
  { name: 'a press', turn: () => find('button').dispatchEvent(new Event('pointerdown', { bubbles: true })) },
  { name: 'a field that is covered', turn: () => find('section').toggleAttribute('inert', true) },
])('$name lets the keyboard go', ({ turn }) => {
  write('[data-pane-id="a"] textarea')
  press('ArrowLeft')
  expect(isWriting()).toBe(true)
  turn()
  find('.xterm-helper-textarea').focus()
  expect(document.activeElement).toBe(find('.xterm-helper-textarea'))
})

test('who talks with an agent goes on there whatever it opens, and the pane in use is theirs again', async () => {
  write('[data-pane-id="a"] textarea')
  find('[data-pane-id="a"]').dataset.aiThreadSurface = 'pane'
  press('Enter')
  const letGo = keepTalking()
  const told: EventTarget[] = []
  find('[data-pane-id="a"]').addEventListener('focusin', ({ target }) => told.push(target!))
  find('.xterm-helper-textarea').focus()
  await Promise.resolve()
  expect(told).toEqual([find('[data-pane-id="a"] textarea')])
  letGo()
  press('Tab')
  find('.xterm-helper-textarea').focus()
  expect(document.activeElement).toBe(find('.xterm-helper-textarea'))
})

test('while something is done by itself, who presses a button by key still gets where that leads', () => {
  const button = find('button')
  button.focus()
  const letGo = keepKeyboard()
  find('.xterm-helper-textarea').focus()
  expect(document.activeElement).toBe(button)
  button.onkeydown = () => find('.xterm-helper-textarea').focus()
  press('Enter')
  expect(document.activeElement).toBe(find('.xterm-helper-textarea'))
  letGo()
})

test('a question that took its time waits until the sentence rests, one that was asked for does not', async () => {
  const waitFor = async () => {
    const start = performance.now()
    await untilHandsRest()
    return performance.now() - start
  }
  write('[data-pane-id="a"] textarea')
  expect(await waitFor()).toBeGreaterThan(500)
  press('a')
  press('Enter')
  expect(await waitFor()).toBeLessThan(100)
})

test('what a busy window does late was asked for as somebody pressed', () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(10_000)
  onTestFinished(() => clock.mockRestore())
  const event = new KeyboardEvent('keydown', { bubbles: true })
  Object.defineProperty(event, 'timeStamp', { value: 10_000 })
  document.body.dispatchEvent(event)
  clock.mockReturnValue(10_900)
  expect(askedAt()).toBe(10_000)
  // Nobody has pressed for it.
  clock.mockReturnValue(60_000)
  expect(askedAt()).toBe(60_000)
})
