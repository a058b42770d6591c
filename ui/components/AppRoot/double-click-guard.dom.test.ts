import { effectScope } from 'vue'
import { expect, test, vi } from 'vitest'
import { useDoubleClickGuard, useReplacedButtonGuard } from './useDoubleClickGuard.ts'

test('the second half of a double click does not press what has slid under the pointer', () => {
  const scope = effectScope()
  scope.run(useDoubleClickGuard)
  const pressed: string[] = []
  const [first, second, third] = ['first', 'second', 'third'].map(name => {
    const button = document.createElement('button')
    button.append(document.createElement('span'))
    for (const type of ['click', 'dblclick'])
      button.addEventListener(type, () => pressed.push(`${type} ${name}`))
    const row = document.createElement('div')
    row.append(button)
    document.body.append(row)
    return button
  })
  /** `count`: as the system counts presses that follow each other at one place. */
  function press(button: Element | undefined, count: number): void {
    for (const type of ['pointerdown', 'click', ...(count === 2 ? ['dblclick'] : [])]) {
      const detail = type === 'pointerdown' ? 0 : count
      button!.firstElementChild!.dispatchEvent(
        new MouseEvent(type, { detail, bubbles: true, cancelable: true }),
      )
    }
  }
  press(first, 1)
  press(second, 2)
  expect(pressed).toEqual(['click first'])
  const again = new MouseEvent('mousedown', { detail: 2, bubbles: true, cancelable: true })
  expect(second!.dispatchEvent(again)).toBe(false)
  // Who goes on works down a list, and keys aren't the pointer's.
  press(third, 3)
  second!.click()
  expect(pressed.splice(0)).toEqual(['click first', 'click third', 'click second'])
  press(second, 1)
  press(second, 2)
  expect(pressed.splice(0)).toEqual(['click second', 'click second', 'dblclick second'])

  // The same button of the page, which has become another one for the person.
  second!.addEventListener('click', () => second!.append('Submit'), { once: true })
  press(second, 1)
  press(second, 2)
  expect(pressed.splice(0)).toEqual(['click second', 'dblclick second'])

  // Nor does a slower second tap, until it could be seen.
  vi.useFakeTimers({ now: performance.now() })
  third!.addEventListener('click', () => (third!.ariaLabel = 'Stop'), { once: true })
  for (const wait of [0, 600, 950]) {
    vi.advanceTimersByTime(wait)
    press(third, 1)
  }
  expect(pressed.splice(0)).toEqual(['click third', 'click third'])

  // The next task has the same button, and slides there as the first one goes.
  ;[first, second].forEach((button, index) => (button!.parentElement!.dataset.subject = `task ${index}`))
  vi.advanceTimersByTime(950)
  for (const button of [first, second, second]) {
    vi.advanceTimersByTime(420)
    press(button, 1)
  }
  expect(pressed).toEqual(['click first', 'click second'])
  vi.useRealTimers()
  scope.stop()
})

test('a press that comes just as another button takes the place of the one that was meant does nothing', async () => {
  vi.useFakeTimers()
  const scope = effectScope()
  scope.run(useReplacedButtonGuard)
  const pressed: string[] = []
  function add(name: string): HTMLButtonElement {
    const button = document.createElement('button')
    button.ariaLabel = name
    button.addEventListener('click', () => pressed.push(button.ariaLabel!))
    document.body.append(button)
    return button
  }
  let under: Element | null = null
  document.elementFromPoint = () => under
  function tell(button: Element, type: string, clientX: number): void {
    under = button
    button.dispatchEvent(new MouseEvent(type, { clientX, detail: 1, bubbles: true, cancelable: true }))
  }
  const point = (button: Element, x: number) =>
    ['pointerover', 'pointermove'].forEach(type => tell(button, type, x))
  const [stop, send, run] = [add('Stop'), add('Send'), add('Run')]

  point(stop, 1)
  vi.advanceTimersByTime(1000)
  // Hands tremble.
  tell(send, 'pointerover', 3)
  vi.advanceTimersByTime(200)
  tell(send, 'click', 1)
  expect(pressed).toEqual([])
  vi.advanceTimersByTime(500)
  tell(send, 'click', 1)
  // Who goes to it means it.
  point(run, 9)
  tell(run, 'click', 9)
  expect(pressed.splice(0)).toEqual(['Send', 'Run'])

  // An answer comes where there was only text.
  point(document.body, 20)
  vi.advanceTimersByTime(1000)
  for (let time = 0; time < 2; time++) {
    tell(run, 'pointerover', 20)
    tell(run, 'click', 20)
    expect(pressed).toEqual([])
    tell(document.body, 'pointerover', 20)
    vi.advanceTimersByTime(1000)
  }
  tell(run, 'pointerover', 20)

  async function rename(name: string): Promise<void> {
    vi.advanceTimersByTime(1000)
    run!.ariaLabel = name
    run!.setAttribute('aria-label', name)
    await vi.advanceTimersByTimeAsync(1)
    tell(run!, 'click', 9)
  }
  await rename('Stop')
  expect(pressed).toEqual([])
  // It only counts something.
  await rename('Stop, 2 running')
  expect(pressed.splice(0)).toEqual(['Stop, 2 running'])

  // A button without another name is called what stands on it.
  const step = document.createElement('button')
  step.append('Approve (1)')
  step.addEventListener('click', () => pressed.push(step.textContent))
  document.body.append(step)
  point(step, 30)
  for (const label of ['Approve (2)', 'Complete task']) {
    vi.advanceTimersByTime(1000)
    step.firstChild!.textContent = label
    await vi.advanceTimersByTimeAsync(1)
    tell(step, 'click', 30)
  }
  expect(pressed.splice(0)).toEqual(['Approve (2)'])

  // A new row has pushed the others down.
  const [stage, other] = ['old.txt', 'new.txt'].map(file => {
    const row = document.createElement('li')
    row.append(file, add('Stage file'))
    document.body.append(row)
    return row.querySelector('button')!
  })
  point(stage!, 40)
  vi.advanceTimersByTime(1000)
  tell(other!, 'pointerover', 40)
  tell(other!, 'click', 40)
  expect(pressed).toEqual([])

  // Or one has gone, just as the hand arrived.
  vi.advanceTimersByTime(1000)
  point(stage!, 45)
  vi.advanceTimersByTime(50)
  tell(other!, 'pointerover', 45)
  vi.advanceTimersByTime(250)
  tell(other!, 'click', 45)
  expect(pressed).toEqual([])

  // The next pull request has the same button.
  const [one, next] = ['1', '2'].map(subject => {
    const pane = document.createElement('div')
    pane.dataset.subject = subject
    pane.append(add('Approve'))
    document.body.append(pane)
    return pane.querySelector('button')!
  })
  point(one!, 50)
  tell(one!, 'click', 50)
  vi.advanceTimersByTime(1000)
  tell(document.body, 'pointerover', 50)
  tell(next!, 'pointerover', 50)
  vi.advanceTimersByTime(1500)
  tell(next!, 'click', 50)
  expect(pressed.splice(0)).toEqual(['Approve'])
  vi.advanceTimersByTime(1000)
  tell(next!, 'click', 50)
  expect(pressed.splice(0)).toEqual(['Approve'])

  // So has it when it is the same one, used on.
  point(next!, 60)
  tell(next!, 'click', 60)
  vi.advanceTimersByTime(1000)
  next!.closest<HTMLElement>('[data-subject]')!.dataset.subject = '3'
  await vi.advanceTimersByTimeAsync(1300)
  tell(next!, 'click', 60)
  expect(pressed.splice(0)).toEqual(['Approve'])

  // A row's buttons come with the pointer.
  const row = document.createElement('li')
  const archive = add('Archive')
  archive.dataset.explorerTreeAction = ''
  const title = document.createElement('span')
  title.append('A thread')
  row.append(title, archive)
  row.addEventListener('click', () => pressed.push('row'))
  document.body.append(row)
  for (const place of [title, row]) {
    ;[row, place].forEach(element => tell(element, 'pointerover', 60))
    tell(place, 'pointermove', 60)
    tell(archive, 'pointerover', 60)
    tell(archive, 'click', 60)
    point(document.body, 90)
  }
  // Where a title stood the row is meant, and where nothing stood the button.
  expect(pressed.splice(0)).toEqual(['row', 'Archive', 'row'])
  scope.stop()
  vi.useRealTimers()
})
