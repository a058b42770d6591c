import { effectScope } from 'vue'
import { expect, test } from 'vitest'
import { useDoubleClickGuard } from './useDoubleClickGuard.ts'

test('the second half of a double click does not press what has slid under the pointer', () => {
  const scope = effectScope()
  scope.run(useDoubleClickGuard)
  const pressed: string[] = []
  const [first, second, third] = ['first', 'second', 'third'].map(name => {
    const button = document.createElement('button')
    button.append(document.createElement('span'))
    for (const type of ['click', 'dblclick'])
      button.addEventListener(type, () => pressed.push(`${type} ${name}`))
    document.body.append(button)
    return button
  })
  let now = 1000
  function press(button: Element | undefined, detail: number, after = 150): void {
    now += after
    for (const type of ['pointerdown', 'click', ...(detail === 2 ? ['dblclick'] : [])]) {
      const event = new MouseEvent(type, { detail, bubbles: true, cancelable: true })
      Object.defineProperty(event, 'timeStamp', { value: now })
      button!.firstElementChild!.dispatchEvent(event)
    }
  }
  first!.addEventListener('click', () => first!.remove())
  press(first, 1)
  press(second, 2)
  expect(pressed).toEqual(['click first'])
  // Who goes on works down a list; keys aren't the pointer's, and who looked first means what is there now.
  press(third, 3)
  second!.click()
  press(first, 3, 350)
  press(third, 3, 350)
  expect(pressed.splice(0)).toEqual([
    'click first',
    'click third',
    'click second',
    'click first',
    'click third',
  ])
  press(second, 1, 900)
  press(second, 2)
  expect(pressed.splice(0)).toEqual(['click second', 'click second', 'dblclick second'])

  // The same button of the page, which has become another one for the person.
  second!.addEventListener('click', () => second!.append('Submit'), { once: true })
  press(second, 1, 900)
  press(second, 2)
  expect(pressed).toEqual(['click second', 'dblclick second'])
  scope.stop()
})
