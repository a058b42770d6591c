/*
 * Checks which palette items a typed text finds, in which order, and which parts of their labels
 * are highlighted. Most expectations depend on how scores, penalties and tie-breaks add up, so a
 * changed weight can break cases that seem unrelated. The queries on the shared list also run with
 * what earlier ones have cached, as the search remembers data for each list and item object.
 */
import { expect, test } from 'vitest'
import type { CommandPaletteItem } from './palette-item.ts'
import { searchPaletteItems } from './search-ranking.ts'

/**
 * `extra` is spread last, so it can replace the kind. Items with equal labels get equal ids, which
 * is fine here because the search tells items apart by object.
 */
const item = (label: string, extra: Partial<CommandPaletteItem> = {}): CommandPaletteItem => ({
  id: label,
  kind: 'system',
  label,
  ...extra,
})
/**
 * The order matters, as it is the last tie-break. The setting "Split pane" stands before its
 * command, so the list order can't be what puts the command first.
 */
const items = [
  item('Open Settings', { description: 'Open the settings window' }),
  item('Open'),
  item('Theme', { kind: 'setting', description: 'Settings › Appearance' }),
  item('Split pane', { kind: 'setting', description: 'Settings › Keys' }),
  item('Split pane', { description: 'Add an empty pane' }),
  item('Stop the tests'),
  item('Stop all panes in active tab'),
  item('git status', { search: { projectId: 'b' } }),
  item('dev', { suffix: 'web-app / frontend', search: { projectId: 'a' } }),
  item('dev', { suffix: 'api', search: { projectId: 'b', fields: { command: ['', 'node server'] } } }),
  item('Café menu'),
  item('Commit trailer', { kind: 'setting' }),
  item('Open commit pane'),
  item('Create branch at commit', { kind: 'setting', search: { isForKeys: true } }),
  item('Open branch picker', {
    search: { fields: { context: ['checkout', 'git switch create new'] } },
  }),
  item('#3 Rebuild the checkout'),
  item('Fill window'),
  item('Check for updates', { kind: 'setting' }),
  item('Kill process'),
  item('Task boards', { kind: 'setting' }),
  item('Undo (keep staged)', { description: 'Keep changes staged' }),
  item('Stage all changes', { kind: 'setting' }),
  item('Git · shop'),
  item('View changes', { search: { fields: { context: 'stage git shop' } } }),
  item('Stop all panes'),
  ...['#2001', '#800', '#200'].map(number => item(`Go to ${number}`)),
  item('watch', { search: { fields: { project: '商店前端' } } }),
  item('View all tasks', { search: { fields: { context: 'task board kanban shop' } } }),
]
/**
 * Returns the suffix if there is one, because both "dev" items have the same label.
 */
const find = (query: string, projectId?: string) =>
  searchPaletteItems(items, query, { projectId }).map(({ item: { label, suffix } }) => suffix ?? label)

// Only as many results are compared as are expected, so further ones are ignored. An empty list is
// compared with up to nine, so nothing may be found. For "stage", the context of "View changes"
// gives 95 + 50 = 145. "Stage all changes" gets 95 + 50 + 25 + 15 - 40 = 145 too, and comes second
// because it is a setting.
test.each([
  ['open', ['Open', 'Open Settings']],
  ['opn sett', ['Open Settings']],
  ['stteings', ['Open Settings']],
  ['os', ['Open Settings']],
  ['settings theme', ['Theme']],
  ['server', ['api']],
  ['stpts', ['Stop the tests']],
  ['gti', ['git status']],
  ['cafe', ['Café menu']],
  ['webapp dev', ['web-app / frontend']],
  ['前端 watch', ['watch']],
  ['commit', ['Open commit pane', 'Commit trailer']],
  ['task board', ['View all tasks', 'Task boards']],
  ['checkout', ['#3 Rebuild the checkout', 'Open branch picker']],
  ['create branch', ['Open branch picker', 'Create branch at commit']],
  ['git shop', ['Git · shop', 'View changes']],
  ['stage', ['View changes', 'Stage all changes', 'Undo (keep staged)']],
  ['task boards', ['Task boards']],
  ['#200', ['Go to #200', 'Go to #2001']],
  ['#300', []],
  ['zzz', []],
  ['fork', []],
  ['sales', []],
])('%s', (query, found) => expect(find(query).slice(0, found.length || 9)).toEqual(found))

test('a command ranks before the setting of its shortcut, and hides scattered matches', () => {
  const found = searchPaletteItems(items, 'split')
  // Both labels get 95 + 50 for the match, 25 for the whole query and 15 for the order, which is
  // 185. The setting loses 40 and ends at 145.
  expect(found.map(({ item: { kind, label } }) => [kind, label])).toEqual([
    ['system', 'Split pane'],
    ['setting', 'Split pane'],
  ])
  // Matches with typos are only shown if no label contains the typed text.
  expect([find('kill'), find('killl')]).toEqual([['Kill process'], ['Kill process']])
  // Both are one typo away and score 33 + 50 + 6 + 15 = 104, so the shorter label comes first.
  expect(find('gill')).toEqual(['Fill window', 'Kill process'])
})
// For "keyboard short", the page gets 145 + 121 + 25 + 15 = 306, and "Open settings" 263. With the
// penalty for settings, 40 for each of the two words, the page would drop to 226 and come second.
test.each([
  // The thing itself comes before a setting with the same name.
  ['git graph', ['Open history', 'Git graph']],
  ['git settings', ['Git graph']],
  // A command that acts on several things is only found if that is typed.
  ['close tab', ['Close current tab', 'Close other tabs']],
  ['close oth', ['Close other tabs']],
  ['undo last', ['Undo last commit', 'Revert last commit…']],
  ['gift card', []],
  ['gift wrap', []],
  ['card', ['Cardamom']],
  ['dicsard', ['Discard all changes…']],
  // If somebody types the name of a settings page, it comes first, like other items.
  ['keyboard shortcuts', ['Keyboard shortcuts', 'Open settings']],
  ['keyboard short', ['Keyboard shortcuts', 'Open settings']],
  // Two letters inside a word aren't enough for a match.
  ['rename ai', ['Shortcut: Rename AI thread']],
  // "Agent" is another name of the first command.
  ['agent', ['New session…', 'Agent and terminal']],
])('%s among things and settings', (query, labels) => {
  const things = [
    item('Git graph', { kind: 'setting', search: { fields: { group: 'Git settings' } } }),
    item('Begin again', { search: { fields: { context: 'getting started git' } } }),
    item('Open settings', { search: { fields: { context: 'config keyboard shortcuts' } } }),
    item('Keyboard shortcuts', { kind: 'setting', search: { isPage: true } }),
    item('Rename branch…', { suffix: 'main' }),
    item('Shortcut: Rename AI thread', { kind: 'setting', search: { isForKeys: true } }),
    item('Close other tabs', { search: { onlyFor: 'others' } }),
    item('Close current tab'),
    item('Open history', { search: { fields: { context: 'git commit graph' } } }),
    item('Agent and terminal'),
    item('Revert last commit…', { search: { fields: { context: 'undo' } } }),
    item('Undo last commit', { search: { onlyFor: 'commit' } }),
    item('Discard all changes…', { search: { onlyFor: 'discard', fields: { context: 'git' } } }),
    item('Cardamom'),
    item('Manage stashes…', { search: { fields: { context: 'git stash list view drop apply pop' } } }),
    item('New session…', { search: { fields: { label: ['New session', 'Agent'] } } }),
  ]
  // Compares the whole list, so an additional result fails too.
  expect(searchPaletteItems(things, query).map(({ item: { label } }) => label)).toEqual(labels)
})
test("scattered letters of a project's name don't hide matches of whole words", () => {
  const inStore = (label: string, command: string) =>
    item(label, { search: { fields: { project: 'the-store', command } } })
  // In "unit", the project's name is compared before the command, but its scattered match is worth
  // 0. So "test" inside "vitest" replaces it with 43 + 10 = 53. "lint" has only the scattered
  // match, and is dropped because there are better ones.
  const things = [inStore('Test', 'jest'), inStore('unit', 'pnpm exec vitest run'), inStore('lint', 'oxlint')]
  expect(searchPaletteItems(things, 'test').map(({ item: { label } }) => label)).toEqual(['Test', 'unit'])
})
test('among equal items that of the active project comes first', () => {
  // Neither item counts as changing another project, so no penalty applies and the tie-break alone
  // decides. Without a project id, the list order would put "web-app / frontend" first.
  expect(find('dev', 'b')).toEqual(['api', 'web-app / frontend'])
})
test('matches are highlighted in the displayed text', () => {
  const more = item('New session…', { search: { fields: { label: ['New session', 'Agent'] } } })
  const marked = (query: string) => {
    const { item: found, ranges } = searchPaletteItems([...items, more], query)[0]!
    return ranges.label.map(({ start, end }) => found.label.slice(start, end))
  }
  // "os" matches initials, and single letters aren't highlighted. "agent" matches a name that
  // isn't displayed, so its positions don't fit the label. "session" works because the label
  // begins with the searched text "New session".
  const found = ['sett', 'café', 'os', 'session', 'agent'].map(marked)
  expect(found).toEqual([['Sett'], ['Café'], [], ['session'], []])
})
