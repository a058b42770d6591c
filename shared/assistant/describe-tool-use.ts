/** The past tense of the verbs with which tools' labels begin. */
export const toolVerbs: Readonly<Record<string, string>> = {
  Add: 'Added',
  Apply: 'Applied',
  Cancel: 'Canceled',
  Change: 'Changed',
  Check: 'Checked',
  Close: 'Closed',
  Create: 'Created',
  Delete: 'Deleted',
  Edit: 'Edited',
  Exit: 'Exited',
  Fire: 'Fired',
  Focus: 'Focused',
  Get: 'Read',
  List: 'Listed',
  Manage: 'Opened',
  Merge: 'Merged',
  Move: 'Moved',
  New: 'Created',
  Notify: 'Notified',
  Open: 'Opened',
  Preview: 'Previewed',
  Prompt: 'Prompted',
  Read: 'Read',
  Refresh: 'Refreshed',
  Rename: 'Renamed',
  Replace: 'Replaced',
  Reset: 'Reset',
  Restart: 'Restarted',
  Retry: 'Retried',
  Run: 'Ran',
  Save: 'Saved',
  Search: 'Searched',
  Set: 'Set',
  Split: 'Split',
  Start: 'Started',
  Stop: 'Stopped',
  Suggest: 'Suggested',
  Switch: 'Switched',
  Toggle: 'Toggled',
  Update: 'Updated',
  Validate: 'Validated',
  Write: 'Wrote',
}

/** Turns "Create Task" into "Created Task". */
export const pastTenseFirstWord = (label: string): string =>
  label.replace(/^\S+/, word => toolVerbs[word] ?? word)

/** Arguments that tell what a tool was used on, the most telling first. */
const TELLING = ['name', 'title', 'key', 'panel', 'path', 'tab', 'query']

/** Says in a few words what an agent has done with one of Orvo's tools, such as "Created task · Write the notes". */
export function describeToolUse(tool: string, args: Record<string, unknown>): string {
  const words = (tool[0]!.toUpperCase() + tool.slice(1)).replaceAll('_', ' ')
  const detail = TELLING.map(key => args[key]).find(value => typeof value === 'string' && value.trim())
  return [pastTenseFirstWord(words), detail].filter(Boolean).join(' · ')
}
