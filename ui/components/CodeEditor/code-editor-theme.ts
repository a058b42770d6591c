import { EditorView } from '@codemirror/view'

const tint = (color: string, percent: number) => `color-mix(in oklab, ${color} ${percent}%, transparent)`

export const codeEditorTheme = EditorView.theme({
  '&': { height: '100%', backgroundColor: 'transparent', color: 'var(--ui-text)', fontSize: '12px' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: 'var(--font-mono)', fontFeatureSettings: "'calt' 0", lineHeight: '1.35' },
  '.cm-content': { caretColor: 'var(--ui-text-highlighted)', outline: 'none' },
  '.cm-cursor, .cm-dropCursor': { borderLeftColor: 'var(--ui-text-highlighted)' },
  '.cm-gutters': { border: '0', backgroundColor: 'transparent', color: 'var(--ui-text-dimmed)' },
  '.cm-lineNumbers': { minWidth: '4.5rem' },
  '.cm-lineNumbers .cm-gutterElement': { padding: '0 0.5rem 0 2.75rem' },
  '.cm-activeLineGutter': { backgroundColor: 'transparent', color: 'var(--ui-text-highlighted)' },
  '.cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground': {
    backgroundColor: tint('var(--ui-primary)', 30),
  },
  '.cm-searchMatch': { backgroundColor: tint('var(--ui-warning)', 25) },
  '.cm-searchMatch-selected': { backgroundColor: tint('var(--ui-warning)', 45) },
  '.cm-selectionMatch': { backgroundColor: tint('var(--ui-success)', 18) },
  '&.cm-focused .cm-matchingBracket': { backgroundColor: tint('var(--ui-info)', 25) },
  '&.cm-focused .cm-nonmatchingBracket': { backgroundColor: tint('var(--ui-error)', 25) },
  '.cm-panels': {
    borderColor: 'var(--ui-border)',
    backgroundColor: 'var(--ui-bg-elevated)',
    color: 'var(--ui-text)',
  },
  '.cm-textfield': { border: '1px solid var(--ui-border)', backgroundColor: 'var(--ui-bg)' },
  '.cm-button': {
    border: '1px solid var(--ui-border)',
    backgroundColor: 'var(--ui-bg-accented)',
    backgroundImage: 'none',
  },
})
