/*
 * Joins lists of tools into one; the browser and artifact page tools aren't among them.
 */
import { AUTOMATION_TOOLS } from './automation-tools.ts'
import { COPY_PATTERN_TOOLS, SETTINGS_TOOLS, VARIABLE_TOOLS } from './settings-tools.ts'
import { GIT_TOOLS, TASK_TOOLS } from './work-tools.ts'
import { TEMPLATE_AND_PALETTE_TOOLS, WORKSPACE_TOOLS } from './workspace-tools.ts'

export const CLIENT_TOOLS = [
  ...WORKSPACE_TOOLS,
  ...AUTOMATION_TOOLS,
  ...COPY_PATTERN_TOOLS,
  ...GIT_TOOLS,
  ...VARIABLE_TOOLS,
  ...TEMPLATE_AND_PALETTE_TOOLS,
  ...SETTINGS_TOOLS,
  ...TASK_TOOLS,
] as const
/**
 * A union of the literal names, so a tool added to a joined list appears here too.
 */
export type ClientToolName = (typeof CLIENT_TOOLS)[number]['name']
