/*
 * Keeps agent definitions as Markdown files, in one folder for the user and one in each project,
 * with settings in the head and instructions below. Nothing is cached: a lookup, save or import
 * reads the folders anew, so edits by hand count at once. Reading fills gaps with defaults and
 * turns a file that can't be read into an issue beside the agents that could. Edits go through
 * save, which checks the definition, writes the file and reads it back. Import turns files of
 * another tool into new definitions and hands them to save as well.
 */
import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import type {
  AgentDefinition,
  AgentLoadIssue,
  AgentScope,
  AgentToolPolicy,
  AgentToolRule,
} from '@shared/agents/agent-definition.ts'
import { agentHandleFromName, validateAgentHandle } from '@shared/agents/agent-handle.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { readPlainFileSync } from '../read-plain-file.ts'
import { changeFrontMatter, type FrontMatter, parseFrontMatter } from './front-matter.ts'

/**
 * Definitions without a map of tools share this very object, so it must not be changed in place.
 */
const STANDARD_TOOLS: AgentToolPolicy = {
  read: 'allow',
  edit: 'ask',
  execute: 'ask',
  web: 'ask',
  executeAllow: [],
  app: {},
  mcp: {},
  agents: {},
}
/**
 * The defaults also serve as the schema: over() accepts a field from a file only if its key stands
 * here and its type matches.
 */
const CALLING: AgentDefinition['calling'] = {
  mention: true,
  onMention: 'beside',
  callableBy: 'any',
  callers: [],
  askFirst: false,
  whenToCall: '',
}
const RUN: AgentDefinition['run'] = {
  worksIn: 'caller',
  report: 'summary',
  maxParallel: 2,
  timeoutMinutes: 15,
}
/** What the head of a file says; the instructions stand below it. */
const FIELDS = [
  'id',
  'name',
  'description',
  'avatar',
  'promptMode',
  'skills',
  'runtimeSkills',
  'tools',
  'calling',
  'run',
  'enabled',
  'runtime',
  'model',
  'effort',
  'speed',
  'account',
] as const

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
/**
 * Numbers count as text, because an unquoted name such as 2024 may be parsed as one.
 */
const textOf = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trimEnd() : ''
const textsOf = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string') : []
/** Fields that are there in the right form, over the usual ones. */
function over<T extends object>(usual: T, given: unknown): T {
  if (!isRecord(given)) return usual
  // For example, a run of { maxParallel: '4', timeoutMinutes: 30 } keeps the usual 2, since '4' is
  // a string, and takes the 30. Keys that the usual object lacks are dropped.
  const fits = Object.entries(usual).filter(
    ([key, value]) =>
      typeof given[key] === typeof value && Array.isArray(given[key]) === Array.isArray(value),
  )
  return { ...usual, ...Object.fromEntries(fits.map(([key]) => [key, given[key]])) }
}

const MAX_DEFINITION = 4 * 1024 * 1024
/**
 * Entries must be in lower case, because readRule lowers the word before it looks here.
 */
const WORDS_FOR_OFF = new Set(['off', 'deny', 'denied', 'never', 'no', 'none', 'false'])
/** People write rules in words of their own. One that nobody knows never allows anything by itself. */
function readRule(value: unknown): AgentToolRule {
  // String() lets a bare false from the head match the word "false" and mean off, while true ends
  // up as "ask".
  const word = String(value).trim().toLowerCase()
  if (WORDS_FOR_OFF.has(word)) return 'off'
  return word === 'allow' ? 'allow' : 'ask'
}
/** One word in the place of the whole map holds for all its keys. */
function readRules(given: unknown): Record<string, AgentToolRule> {
  if (given === undefined || given === null) return {}
  // A lone "off" becomes { '*': 'off' }.
  const rules = isRecord(given) ? given : { '*': given }
  return Object.fromEntries(Object.entries(rules).map(([key, rule]) => [key, readRule(rule)]))
}
function readPolicy(given: unknown): AgentToolPolicy {
  if (!isRecord(given)) return STANDARD_TOOLS
  // A key left out or left empty falls back to its own default, so { edit: 'off' } still gives
  // read "allow" and execute "ask".
  const ruleOf = (key: 'read' | 'edit' | 'execute' | 'web') =>
    given[key] === undefined || given[key] === null ? STANDARD_TOOLS[key] : readRule(given[key])
  return {
    read: ruleOf('read'),
    edit: ruleOf('edit'),
    execute: ruleOf('execute'),
    web: ruleOf('web'),
    executeAllow: textsOf(given.executeAllow),
    app: readRules(given.app),
    mcp: readRules(given.mcp),
    agents: readRules(given.agents),
  }
}

function readDefinition(path: string, scope: AgentScope): AgentDefinition {
  const found = parseFrontMatter(String(readPlainFileSync(path, MAX_DEFINITION) ?? ''))
  if (!found) throw new Error('The file has no head with the name of an agent.')
  const { fields, body } = found
  const handle = basename(path, '.md')
  const known = new Set<string>(FIELDS)
  // Unknown keys are kept aside and written back by toFrontMatter, so that saving doesn't lose
  // what other tools or people put in the head.
  const extra = Object.entries(fields).filter(([key]) => !known.has(key))
  // Gives an object to spread, so that a missing or blank setting leaves its key out of the
  // definition instead of setting it to an empty string.
  const optional = (key: (typeof FIELDS)[number]) =>
    textOf(fields[key]) ? { [key]: textOf(fields[key]) } : {}
  // Without an id in the head, the id is the first 16 hex digits of a hash of the path. It stays
  // the same between reads, but changes if the file is moved or renamed by hand.
  return {
    id: textOf(fields.id) || createHash('sha1').update(path).digest('hex').slice(0, 16),
    scope,
    name: textOf(fields.name) || handle,
    handle,
    description: textOf(fields.description),
    avatar: over({ icon: 'bot', color: 'gray' }, fields.avatar),
    promptMode: fields.promptMode === 'replace' ? 'replace' : 'append',
    instructions: body.trimEnd(),
    skills: textsOf(fields.skills),
    runtimeSkills: fields.runtimeSkills !== false,
    tools: readPolicy(fields.tools),
    calling: over(CALLING, fields.calling),
    run: over(RUN, fields.run),
    enabled: fields.enabled !== false,
    source: 'orvo',
    extraFrontmatter: Object.fromEntries(extra),
    ...optional('runtime'),
    ...optional('model'),
    ...optional('effort'),
    ...optional('speed'),
    ...optional('account'),
    path,
  }
}

/** What a definition says in its file. */
function toFrontMatter(agent: AgentDefinition): FrontMatter {
  const known = Object.fromEntries(FIELDS.map(key => [key, agent[key]]))
  // Known fields are spread last, so an extra entry can't override one of them.
  return { fields: { ...agent.extraFrontmatter, ...known }, body: agent.instructions.trimEnd() }
}

/** Custom agents, each a Markdown file that people may also write by hand. */
export class AgentDefinitions {
  constructor(private readonly listProjects: () => Project[]) {}

  private folderOf(scope: AgentScope): string {
    if (scope.kind === 'global') return join(homedir(), '.config', 'orvo', 'agents')
    const project = this.listProjects().find(({ id }) => id === scope.projectId)
    if (!project) throw new Error('The project of this agent is no longer known.')
    return join(project.path, '.orvo', 'agents')
  }
  private scopes(): AgentScope[] {
    const projects = this.listProjects().map(({ id }): AgentScope => ({ kind: 'project', projectId: id }))
    return [{ kind: 'global' }, ...projects]
  }

  list(): { agents: AgentDefinition[]; issues: AgentLoadIssue[] } {
    const agents: AgentDefinition[] = []
    const issues: AgentLoadIssue[] = []
    for (const scope of this.scopes()) {
      const folder = this.folderOf(scope)
      // A folder that doesn't exist simply has no agents; one that exists but can't be listed is
      // reported as an issue.
      let names: string[] = []
      try {
        if (existsSync(folder)) names = readdirSync(folder).filter(name => name.endsWith('.md'))
      } catch (error) {
        issues.push({ path: folder, message: (error as Error).message })
      }
      // Sorted, because the order in which a folder lists its files depends on the file system.
      for (const name of names.toSorted()) {
        const path = join(folder, name)
        // Caught for each file, so that one broken definition doesn't hide the others.
        try {
          agents.push(readDefinition(path, scope))
        } catch (error) {
          issues.push({ path, message: (error as Error).message })
        }
      }
    }
    return { agents, issues }
  }
  find(id: string): AgentDefinition {
    const agent = this.list().agents.find(known => known.id === id)
    if (!agent) throw new Error('This agent no longer exists.')
    return agent
  }

  /**
   * Creates an agent if the id is empty, and otherwise replaces the one with that id. The checks
   * come first, so a refused definition leaves the disk as it was. The handle names the file, so a
   * new handle or scope means a new path.
   */
  save(given: AgentDefinition): AgentDefinition {
    const { agents } = this.list()
    if (given.source === 'builtin') throw new Error('Built-in agents can’t be changed.')
    if (!given.name.trim()) throw new Error('Name is required')
    const wrong = validateAgentHandle(given.handle, given.scope, agents, given.id)
    if (wrong) throw new Error(wrong)
    const before = given.id ? agents.find(({ id }) => id === given.id) : undefined
    const id = given.id || randomUUID()
    const folder = this.folderOf(given.scope)
    // The checked handle alone makes the file's name.
    const path = join(folder, `${given.handle}.md`)
    // This is the file as it was read, defaults included; a new agent starts from nothing.
    const old: FrontMatter = before ? toFrontMatter(before) : { fields: {}, body: '' }
    // Without an id in the file it comes from the path.
    if (before?.path !== path) delete old.fields.id
    const text = changeFrontMatter(
      before?.path ? String(readPlainFileSync(before.path, MAX_DEFINITION) ?? '') : '',
      old,
      toFrontMatter({ ...given, id }),
    )
    mkdirSync(folder, { recursive: true })
    // A program that ends now leaves the old file whole.
    writeFileSync(`${path}.new`, text)
    renameSync(`${path}.new`, path)
    // After a change of handle or scope the old file goes last. If the program ends before this,
    // there are two files rather than none.
    if (before?.path && before.path !== path) rmSync(before.path, { force: true })
    // Read back, so that the caller gets the definition as list() will show it, with its path.
    return readDefinition(path, given.scope)
  }
  setEnabled(id: string, enabled: boolean): void {
    this.save({ ...this.find(id), enabled })
  }
  delete(id: string): void {
    // An unknown id throws in find, but a file that vanishes in between is no error.
    rmSync(this.find(id).path!, { force: true })
  }

  /** Files of agents that another tool keeps; only these may be imported. */
  detectClaude(): { path: string; scope: AgentScope; alreadyImported: boolean }[] {
    // An import leaves its source path in the extra fields, and that is how it is recognised here,
    // even after the agent was renamed.
    const imported = new Set(this.list().agents.map(({ extraFrontmatter }) => extraFrontmatter.importedFrom))
    return this.scopes().flatMap(scope => {
      // For the global scope this is false, and the home folder is searched instead.
      const project = scope.kind === 'project' && this.listProjects().find(({ id }) => id === scope.projectId)
      const folder = join(project ? project.path : homedir(), '.claude', 'agents')
      const names = existsSync(folder) ? readdirSync(folder).filter(name => name.endsWith('.md')) : []
      return names.map(name => {
        const path = join(folder, name)
        return { path, scope, alreadyImported: imported.has(path) }
      })
    })
  }
  importClaude(paths: readonly string[], scope: AgentScope): void {
    const found = new Set(this.detectClaude().map(({ path }) => path))
    // Made absolute and normalised first, since the comparison with the detected paths is by exact
    // text.
    for (const path of paths.map(given => resolve(given))) {
      if (!found.has(path)) throw new Error(`${path} is no agent file that was found here.`)
      const { id: _, path: __, ...agent } = readDefinition(path, scope)
      const base = agentHandleFromName(agent.name) || agentHandleFromName(agent.handle) || 'agent'
      // Listed again in each round, so that a handle given to the previous file counts as taken.
      const { agents } = this.list()
      let handle = base
      // If "reviewer" is refused, "reviewer-2" is tried, then "reviewer-3". The base is cut to 28
      // characters to leave room for the suffix.
      for (let n = 2; validateAgentHandle(handle, scope, agents); n++) handle = `${base.slice(0, 28)}-${n}`
      // Names of models and tools are the other tool's own.
      delete agent.model
      // The empty id makes save create a new agent with a random id, written to a file of its own;
      // the source file stays as it is.
      this.save({
        ...agent,
        id: '',
        handle,
        extraFrontmatter: { ...agent.extraFrontmatter, importedFrom: path },
      })
    }
  }
}
