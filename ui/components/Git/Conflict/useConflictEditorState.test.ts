import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { useConflictEditorState } from './useConflictEditorState.ts'

test('a conflict is decided once a side was removed, not if a side was empty from the start', () => {
  const conflict = (ours: string, theirs: string) => `<<<<<<< HEAD\n${ours}=======\n${theirs}>>>>>>> hours\n`
  const worktreeText = `a\n${conflict('5\n', '7\n')}b\n${conflict('', 'new\n')}c\n`
  const state = effectScope().run(() => useConflictEditorState(() => ({ worktreeText }) as never))!
  expect(state.countUndecided()).toBe(2)
  state.editHunkSide(0, 'ours', 'remove')
  expect(state.countUndecided()).toBe(1)
  state.editHunkSide(0, 'ours', 'apply')
  expect(state.countUndecided()).toBe(2)
  // Deleting the words of a line by hand leaves an empty line, which counts as removed.
  state.editorText.value = worktreeText.replace('\n7\n', '\n\n')
  expect(state.countUndecided()).toBe(1)
})

test('a removed side is restored when it is chosen', () => {
  const worktreeText = 'a\n<<<<<<< HEAD\n5\n=======\n7\n>>>>>>> hours\nb\n'
  const state = effectScope().run(() => useConflictEditorState(() => ({ worktreeText }) as never))!
  for (const [choice, text] of [
    ['theirs', 'a\n7\nb\n'],
    ['both', 'a\n5\n7\nb\n'],
    ['ours', 'a\n5\nb\n'],
  ] as const) {
    state.editorText.value = worktreeText
    state.editHunkSide(0, 'theirs', 'remove')
    state.applyHunkChoice(0, choice)
    expect(state.editorText.value).toBe(text)
    state.editorText.value = worktreeText
    state.editHunkSide(0, 'theirs', 'remove')
    state.applyAllHunks(choice)
    expect(state.editorText.value).toBe(text)
  }
})

test('applying and removing sides resolves a conflict, and keeps edits made in them', () => {
  const worktreeText = 'a\n<<<<<<< HEAD\n5\n=======\n7\n>>>>>>> hours\nb\n'
  const cases = [
    ['apply ours, apply theirs', 'a\n5!\n7\nb\n'],
    ['apply ours, remove theirs', 'a\n5!\nb\n'],
    ['remove ours, apply theirs', 'a\n7\nb\n'],
    ['remove ours, apply ours, remove theirs', 'a\n5!\nb\n'],
    ['remove ours, remove theirs', 'a\nb\n'],
  ] as const
  for (const [presses, text] of cases) {
    const state = effectScope().run(() => useConflictEditorState(() => ({ worktreeText }) as never))!
    state.editorText.value = worktreeText.replace('5', '5!')
    for (const press of presses.split(', ')) {
      expect(state.hunks.value).toHaveLength(1)
      const [action, side] = press.split(' ') as ['apply' | 'remove', 'ours' | 'theirs']
      state.editHunkSide(0, side, action)
    }
    expect([state.editorText.value, state.keptSides.value.size]).toEqual([text, 0])
  }
})
