/*
 * Holds the starting points for new agents as plain data. createAgentDraft copies a template's
 * texts into a definition and turns its preset into a tool policy, and buildDefaultAgents offers
 * every template but the blank one. The order matters, because the first entry is the fallback for
 * an unknown id, and so do the names, because handles are made from them.
 */
import type { AgentPermissionPreset } from './tool-policy.ts'

export interface AgentTemplate {
  /**
   * Must be unique, since lookups take the first match. The id "blank" is special: drafts made
   * from it get no name, handle or description.
   */
  id: string
  /**
   * Two names that give the same handle would produce default agents that clash, because those are
   * compared with existing agents and not with one another.
   */
  name: string
  description: string
  icon: string
  color: string
  /**
   * Sets the tool policy of the draft. The instructions don't affect it, so a template that says
   * "Never edit files." needs the read-only preset as well.
   */
  preset: AgentPermissionPreset
  instructions: string
}

/**
 * The four short values come as a tuple so that each entry begins with one compact line. The
 * remaining arguments are joined with spaces into one paragraph, and with no sentences, as for the
 * blank template, the instructions are an empty string.
 */
const template = (
  [id, icon, color, preset]: readonly [string, string, string, AgentPermissionPreset],
  name: string,
  description: string,
  ...sentences: string[]
): AgentTemplate => ({ id, name, description, icon, color, preset, instructions: sentences.join(' ') })

/**
 * Placeholders such as {{project.name}} are ordinary text here and reach the definition unchanged.
 * They need the double braces and no template literal. Keep the blank entry first.
 */
export const agentTemplates: readonly AgentTemplate[] = [
  template(['blank', 'bot', 'gray', 'standard'], 'Blank', 'Empty instructions'),
  template(
    ['reviewer', 'eye', 'blue', 'read-only'],
    'Reviewer',
    'Finds bugs in a diff, read-only',
    "Review the changes in {{project.name}} on {{branch}} for bugs and risky behaviour: the caller's diff range, or else the uncommitted changes.",
    'Check edge cases and look for missing regression tests.',
    'Report findings by severity, each with file:line, its impact and a concrete fix.',
    'Answer "No findings" when there are none.',
    'Never edit files.',
  ),
  template(
    ['test-writer', 'flask-conical', 'green', 'standard'],
    'Test writer',
    'Covers changed code with tests',
    'Read the existing test helpers of {{project.name}} first.',
    'Add focused tests for the changed behaviour.',
    'Test public behaviour and meaningful failures.',
    'Run the targeted suite.',
    'Report the coverage added, the commands run and the gaps that remain.',
  ),
  template(
    ['docs-writer', 'book-open', 'purple', 'standard'],
    'Docs writer',
    'Keeps docs in step with code',
    'Check the code and the existing documentation of {{project.name}} first.',
    'Update the documentation of the changed behaviour.',
    'Keep examples accurate and the established structure.',
    'Report the documents changed and the examples left unverified.',
  ),
  template(
    ['planner', 'compass', 'orange', 'read-only'],
    'Planner',
    'Turns a task into steps',
    'Investigate the requested change in {{project.name}} and produce an implementation plan.',
    'Name the affected files, contracts and dependencies, and the regression tests that would help.',
    'Give concrete steps.',
    'Point out trade-offs and open questions.',
    'Never edit files.',
  ),
  template(
    ['refactorer', 'wrench', 'pink', 'standard'],
    'Refactorer',
    'Splits big files, keeps behavior',
    'Refactor the requested area of {{project.name}} and keep its public behaviour.',
    'Reuse existing helpers and keep the changes scoped.',
    'Split large files by responsibility.',
    'Run the relevant tests.',
    'Report the structural changes, compatibility risks and test results.',
  ),
  template(
    ['security-auditor', 'shield', 'amber', 'read-only'],
    'Security auditor',
    'Checks auth, secrets, input',
    'Audit the requested changes in {{project.name}} for authorization bypasses, injection, secret exposure and unsafe input handling.',
    'Separate demonstrated flaws from assumptions.',
    'Report each with its severity, file:line, the conditions of an exploit and the remediation.',
    'Never edit files.',
  ),
  template(
    ['release-notes', 'git-pull-request', 'teal', 'read-only'],
    'Release notes',
    'Writes notes from merged PRs',
    "Draft release notes from the caller's merged changes in {{project.name}}.",
    'Group them into user-visible features, fixes and breaking changes, with migration steps and references.',
    'Omit internal churn and unsupported claims.',
    'Return Markdown that is ready for review.',
    'Never edit files.',
  ),
]
