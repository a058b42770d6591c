import { effectScope, reactive, ref } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useKeyboardReturn } from './keyboard-return.ts'

const store = {
  state: reactive({
    paneFocusRequest: null as { paneId: string } | null,
    focusedTransientTabId: null,
  }),
  activePaneId: ref('a'),
  visiblePaneIds: ref(new Set(['a', 'b'])),
  railComposerFocusPending: ref(false),
  requestPaneFocus: (paneId: string) => (store.state.paneFocusRequest = { paneId }),
}
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => store }))

const find = (id: string) => document.getElementById(id)!
/** Moves the focus to an element. "!" behind its id means that it was pressed with the pointer. */
function go(step: string): void {
  const element = find(step.replace('!', ''))
  const matches = (selector: string): boolean =>
    selector.includes(':focus-visible') || Element.prototype.matches.call(element, selector)
  if (step.endsWith('!')) Object.assign(element, { matches })
  element.focus()
}
async function remove(id: string): Promise<void> {
  const holder = document.activeElement as HTMLElement
  // Browsers blur a focused element when it is removed; the test's DOM doesn't.
  if (find(id).contains(holder)) holder.blur()
  find(id).remove()
  await new Promise(done => setTimeout(done))
}
let scope = effectScope()
beforeEach(() => {
  HTMLElement.prototype.checkVisibility = function () {
    return this.isConnected
  }
  store.state.paneFocusRequest = null
  store.railComposerFocusPending.value = false
  document.body.innerHTML = `
    <ul role="tree"><li id="row" role="treeitem" tabindex="0"></li></ul>
    <section data-shortcut-scope="aiRailPane"><textarea id="ask"></textarea><button id="model"></button></section>
    <section data-pane-id="a" tabindex="-1"><input id="prompt"><button id="attach"></button></section>
    <section data-pane-id="b" tabindex="-1"><input id="other"><button id="actions"></button>
      <button id="left" role="tab" aria-selected="false"></button></section>
    <div id="menu" data-dismissable-layer><button id="item"></button></div>
    <div id="dialog" role="dialog" data-dismissable-layer tabindex="-1"><input id="name"></div>`
  scope = effectScope()
  scope.run(useKeyboardReturn)
})
afterEach(() => scope.stop())
function whereIsIt(): string | undefined {
  if (store.railComposerFocusPending.value) return 'column'
  const { paneFocusRequest } = store.state
  return paneFocusRequest ? `pane ${paneFocusRequest.paneId}` : document.activeElement?.id
}

test.each([
  { from: 'a field', steps: ['prompt', 'item'], to: 'prompt' },
  { from: 'a row of a tree', steps: ['row', 'item'], to: 'row' },
  { from: 'nowhere', steps: ['item'], to: 'pane a' },
  { from: 'a button reached by key', steps: ['prompt', 'attach', 'item'], to: 'attach' },
  { from: 'a button pressed beside the field', steps: ['prompt', 'attach!', 'item'], to: 'prompt' },
  { from: 'a button pressed in another pane', steps: ['prompt', 'actions!', 'item'], to: 'pane b' },
  { from: 'a tab that was left meanwhile', steps: ['left', 'actions!', 'item'], to: 'pane b' },
  { from: "a button pressed in the assistant's column", steps: ['prompt', 'model!', 'item'], to: 'column' },
])('closing a menu that was opened from $from focuses: $to', async ({ steps, to }) => {
  steps.forEach(go)
  await remove('menu')
  expect(whereIsIt()).toBe(to)
})

test('a dialog that was opened from a menu returns the focus to where the menu was opened', async () => {
  for (const step of ['prompt', 'item', 'name']) go(step)
  await remove('menu')
  expect(whereIsIt()).toBe('name')
  await remove('dialog')
  expect(whereIsIt()).toBe('prompt')
})

test('a pane that requested the focus meanwhile gets it', async () => {
  for (const step of ['prompt', 'item']) go(step)
  store.requestPaneFocus('b')
  await remove('menu')
  expect(whereIsIt()).toBe('pane b')
})

test('the focus stays in a dialog after a click outside, and in a pane whose button was removed', async () => {
  go('name')
  find('name').blur()
  await new Promise(done => setTimeout(done))
  expect(whereIsIt()).toBe('name')
  go('actions')
  await remove('actions')
  expect(whereIsIt()).toBe('pane b')
})
