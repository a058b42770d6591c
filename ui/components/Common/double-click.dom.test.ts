import { effectScope } from 'vue'
import { expect, test } from 'vitest'
import { useDoubleClicks } from './double-click.ts'

const BUTTONS = '<button id="a"><svg></svg></button><button id="b"></button>'
const QUESTION = '<div data-dismissable-layer><button id="yes"></button></div>'
const LABEL = '<label id="label" for="box">Keep</label><input id="box" type="checkbox">'

test.each([
  ['one button', BUTTONS, ['#a', '#a svg', '#a'], ['#a', '#a', '#a']],
  ['a button that moved under the pointer', BUTTONS, ['#a', '#b', '#b'], ['#a', '#b']],
  ['a question that opened under the pointer', BUTTONS + QUESTION, ['#a', '#yes', '#yes'], ['#a']],
  ['a label and its checkbox', LABEL, ['label', 'label'], ['#box', '#label', '#box', '#label']],
])('quick clicks on %s', (_, html, targets, expected) => {
  document.body.innerHTML = html
  const scope = effectScope()
  scope.run(useDoubleClicks)
  const heard: string[] = []
  const hear = ({ target }: Event) => heard.push(`#${(target as Element).closest('[id]')!.id}`)
  document.body.addEventListener('click', hear)
  for (const [index, target] of targets.entries())
    document
      .querySelector(target)!
      .dispatchEvent(new MouseEvent('click', { bubbles: true, detail: index + 1 }))
  document.body.removeEventListener('click', hear)
  scope.stop()
  expect(heard).toEqual(expected)
})
