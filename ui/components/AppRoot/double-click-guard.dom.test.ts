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
    for (const type of ['mousedown', 'click', ...(detail === 2 ? ['dblclick'] : [])]) {
      const event = new MouseEvent(type, { detail, bubbles: true, cancelable: true })
      Object.defineProperty(event, 'timeStamp', { value: now })
      button!.firstElementChild!.dispatchEvent(event)
    }
  }
  first!.addEventListener('click', () => first!.remove())
  press(first, 1)
  press(second, 2)
  expect(pressed).toEqual(['click first'])
  // Keys aren't the pointer's, and who looked first means what is there now.
  second!.click()
  press(third, 3, 450)
  expect(pressed.splice(0)).toEqual(['click first', 'click second', 'click third'])
  press(second, 1, 900)
  press(second, 2)
  expect(pressed).toEqual(['click second', 'click second', 'dblclick second'])
  scope.stop()
})
