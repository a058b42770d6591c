/*
 * Sends series of quick clicks through the real window listener and records which ones reach the
 * body. The listener runs in the capture phase, so a click that it stops is never heard.
 */
import { effectScope } from 'vue'
import { expect, test } from 'vitest'
import { useDoubleClicks } from './double-click.ts'

const CROSSES = '<button id="a">Close<svg></svg></button><button id="b">Close</button>'
const FILES = `<button id="a" aria-label="Remove a.png"><svg></svg></button>
  <button id="b" aria-label="Remove b.png"><svg></svg></button><button id="send">Send</button>`
const QUESTION = '<div data-dismissable-layer><button id="yes">Close</button></div>'
/**
 * A click on the label makes the DOM click the checkbox too, so each of the two clicks is heard
 * twice.
 */
const LABEL = '<label id="label" for="box">Keep</label><input id="box" type="checkbox">'

// Each row has a name, the HTML, the elements clicked and the controls that should hear it. With
// the moving crosses, click 2 hits `#b` instead of `#a` and is stopped, but click 3 passes because
// its name is the same.
test.each([
  ['one button', CROSSES, ['#a', '#a svg', '#a'], ['#a', '#a', '#a']],
  ['crosses that move under the pointer', CROSSES, ['#a', '#b', '#b'], ['#a', '#b']],
  ['crosses that name their files', FILES, ['#a', '#b', '#b', '#send'], ['#a', '#b']],
  ['a question that opens under the pointer', CROSSES + QUESTION, ['#a', '#yes', '#yes'], ['#a']],
  [
    'a button that asks back',
    '<button id="asks">Cancel all</button>',
    ['#asks', '#asks', '#asks'],
    ['#asks'],
  ],
  ['a label and its checkbox', LABEL, ['label', 'label'], ['#box', '#label', '#box', '#label']],
])('quick clicks on %s', (_, html, targets, expected) => {
  document.body.innerHTML = html
  const scope = effectScope()
  scope.run(useDoubleClicks)
  const heard: string[] = []
  const hear = ({ target }: Event) => {
    const control = (target as Element).closest('[id]')!
    heard.push(`#${control.id}`)
    // Changes the name as a button that asks back does, so the later clicks no longer match the
    // first.
    if (control.id === 'asks') control.textContent = 'Cancel 3 monitors?'
  }
  document.body.addEventListener('click', hear)
  for (const [index, target] of targets.entries())
    document
      .querySelector(target)!
      .dispatchEvent(new MouseEvent('click', { bubbles: true, detail: index + 1 }))
  document.body.removeEventListener('click', hear)
  // Removes the window listener, which would otherwise also act in the next case.
  scope.stop()
  expect(heard).toEqual(expected)
})
