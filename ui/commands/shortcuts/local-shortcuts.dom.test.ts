import { afterEach, expect, it, vi } from 'vitest'
import { incrementModalOpenCount } from './modal-tracker.ts'
import { useLocalShortcuts } from './local-shortcuts.ts'
import { createAltWheelNavigation } from './navigation-input.ts'
import { mayLeadBackToPanes, resolveShortcutScopes } from './scope-resolution.ts'

afterEach(() => document.body.replaceChildren())

function press(selector: string, init: KeyboardEventInit): KeyboardEvent {
  const event = new KeyboardEvent('keydown', { ...init, bubbles: true, cancelable: true })
  document.querySelector(selector)!.dispatchEvent(event)
  return event
}

it('a component handles its own shortcuts and ignores other keys', () => {
  document.body.innerHTML = `
    <div data-shortcut-pane data-shortcut-scope="gitPane">
      <div id="list" data-shortcut-scope="gitChangeList"><textarea data-shortcut-scope="gitCommitMessage"></textarea></div>
    </div>`
  const commit = vi.fn(() => true)
  const declined = vi.fn(() => false)
  const listener = useLocalShortcuts('gitCommitMessage', {
    commitGitChanges: commit,
    generateGitCommitMessage: declined,
  })
  document.querySelector('textarea')!.addEventListener('keydown', listener)
  expect(press('textarea', { key: 'Enter', code: 'Enter', ctrlKey: true }).defaultPrevented).toBe(true)
  expect(press('textarea', { key: 'i', code: 'KeyI', ctrlKey: true }).defaultPrevented).toBe(false)
  expect(press('textarea', { key: 'k', code: 'KeyK', ctrlKey: true }).defaultPrevented).toBe(false)
  expect(
    press('textarea', { key: 'Enter', code: 'Enter', ctrlKey: true, repeat: true }).defaultPrevented,
  ).toBe(false)
  expect([commit, declined].map(({ mock }) => mock.calls.length)).toEqual([1, 1])

  // A checkbox calls `preventDefault` for Enter. The shortcut must still submit the form.
  document.querySelector('#list')!.innerHTML = '<button role="checkbox"></button>'
  const box = document.querySelector('button')!
  box.addEventListener('keydown', event => event.preventDefault())
  box.addEventListener('keydown', listener)
  press('button', { key: 'Enter', code: 'Enter', ctrlKey: true })
  expect(commit).toHaveBeenCalledTimes(2)
})

it('an open dialog blocks workspace shortcuts except inside panes', () => {
  document.body.innerHTML = '<div data-shortcut-pane><button></button></div>'
  const scopes = (target: Element) => resolveShortcutScopes(target)
  const pane = document.querySelector('button')!
  const release = [incrementModalOpenCount({ blocksShortcuts: false }), incrementModalOpenCount()]
  expect(scopes(document.body)).toEqual(['global'])
  expect(scopes(pane)).toEqual(['pane', 'paneNavigation', 'workspace', 'global'])
  release[1]!()
  release[1]!()
  expect(scopes(document.body)).toContain('workspace')
  release[0]!()
})

it("shortcuts for focusing panes work from the explorer, but don't interrupt renaming", () => {
  document.body.innerHTML = `
    <div data-window-part="explorer"><button id="row"></button><input id="name" />
      <div data-shortcut-scope="aiRailPane"><textarea id="prompt"></textarea>
        <div role="dialog"><button id="dialog"></button></div></div></div>
    <input id="elsewhere" />`
  const places = ['row', 'name', 'prompt', 'dialog', 'elsewhere']
  expect(places.filter(id => mayLeadBackToPanes(document.getElementById(id)))).toEqual(['row', 'prompt'])
})

it('Alt with the mouse wheel navigates once for each gesture', () => {
  const steps: string[] = []
  const onWheel = createAltWheelNavigation(id => steps.push(id) > 0)
  const turn = (timeStamp: number, deltaY: number, altKey = true) => {
    const event = new WheelEvent('wheel', { deltaY, cancelable: true })
    Object.defineProperties(event, { timeStamp: { value: timeStamp }, altKey: { value: altKey } })
    onWheel(event)
    return event.defaultPrevented
  }
  expect([turn(0, 30), turn(20, 30), turn(40, 90)]).toEqual([false, true, true])
  expect([turn(900, 30), turn(920, -30), turn(940, -30), turn(2000, -90, false)]).toEqual([
    false,
    false,
    true,
    false,
  ])
  expect(steps).toEqual(['navigateForward', 'navigateBack'])
})
