import { isPlainRecord } from '@shared/value-coercers.ts'
import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join, relative, resolve } from 'node:path'
import { moveSync, removeFileSync } from '@system/files.ts'
import type {
  AgentDefinition,
  AgentLoadIssue,
  AgentScope,
  AgentToolPolicy,
  AgentToolRule,
} from '@shared/agents/agent-definition.ts'
import { usualAgentCalling, usualAgentRun, usualAgentTools } from '@shared/agents/agent-defaults.ts'
import { isSameAgentScope, validateAgentHandle } from '@shared/agents/agent-handle.ts'
import { withoutTrust } from '@shared/agents/tool-rules.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { KnownError } from '@shared/errors.ts'
import { isPathInside } from '@shared/paths.ts'
import { readPlainFileSync } from '../../read-plain-file.ts'
import { requireInside } from '../../resolve-inside.ts'
import { Skills } from '../skills/skills.ts'
import { changeFrontMatter, type FrontMatter, parseFrontMatter } from './front-matter.ts'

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

const textOf = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trimEnd() : ''
const textsOf = (value: unknown) =>
  Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string') : []
/** Returns the usual values, but replaces each for which a value of the same type was given. */
function over<T extends object>(usual: T, given: unknown): T {
  if (!isPlainRecord(given)) return usual
  const fits = Object.entries(usual).filter(
    ([key, value]) =>
      typeof given[key] === typeof value && Array.isArray(given[key]) === Array.isArray(value),
  )
  return { ...usual, ...Object.fromEntries(fits.map(([key]) => [key, given[key]])) }
}

const MAX_DEFINITION = 4 * 1024 * 1024
const WORDS_FOR_OFF = new Set(['off', 'deny', 'denied', 'never', 'no', 'none', 'false'])
/** Reads a rule from a file. Accepts the usual words for "off". A word that isn't known never allows anything. */
function readRule(value: unknown): AgentToolRule {
  const word = String(value).trim().toLowerCase()
  if (WORDS_FOR_OFF.has(word)) return 'off'
  return word === 'allow' ? 'allow' : 'ask'
}
/** Reads a map of rules. A single word in its place applies to everything. */
function readRules(given: unknown): Record<string, AgentToolRule> {
  if (given === undefined || given === null) return {}
  const rules = isPlainRecord(given) ? given : { '*': given }
  return Object.fromEntries(Object.entries(rules).map(([key, rule]) => [key, readRule(rule)]))
}
/** Names of tools in files of other apps. These files list the tools that an agent has, so all others are off. */
const TOOL_NAMES = { edit: /edit|write/i, execute: /bash|shell|exec/i, web: /^web/i } as const
function readNamedTools(names: readonly string[]): AgentToolPolicy {
  const usual = usualAgentTools()
  const off = Object.entries(TOOL_NAMES).filter(([, form]) => !names.some(name => form.test(name)))
  return { ...usual, ...Object.fromEntries(off.map(([tool]) => [tool, 'off'])) }
}
function readPolicy(given: unknown): AgentToolPolicy {
  const usual = usualAgentTools()
  if (typeof given === 'string' && /^\s*[A-Z]/.test(given)) return readNamedTools(given.split(/[,\s]+/))
  if (Array.isArray(given) && given.length) return readNamedTools(textsOf(given))
  if (!isPlainRecord(given)) return usual
  const ruleOf = (key: 'read' | 'edit' | 'execute' | 'web') =>
    given[key] === undefined || given[key] === null ? usual[key] : readRule(given[key])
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

const PLACES = ['caller', 'worktree', 'readonly'] as const
const CALLABLE_BY = ['any', 'picked', 'none'] as const
const oneOf = <T extends string>(known: readonly T[], value: string): T =>
  known.find(one => one === value) ?? known[0]!
const MAX_PARALLEL = 8
const MAX_MINUTES = 24 * 60
const within = (value: number, most: number) => Math.min(most, Math.max(1, Math.round(value) || 1))
function readCalling(given: unknown): AgentDefinition['calling'] {
  const calling = over(usualAgentCalling(), given)
  return {
    ...calling,
    callers: textsOf(calling.callers),
    onMention: oneOf(['beside', 'thread'], calling.onMention),
    // If the word isn't known, nobody may call the agent.
    callableBy: CALLABLE_BY.find(one => one === calling.callableBy) ?? 'none',
  }
}
function readRun(given: unknown): AgentDefinition['run'] {
  const run = over(usualAgentRun(), given)
  return {
    worksIn: oneOf(PLACES, run.worksIn),
    report: oneOf(['summary', 'transcript'], run.report),
    maxParallel: within(run.maxParallel, MAX_PARALLEL),
    timeoutMinutes: within(run.timeoutMinutes, MAX_MINUTES),
  }
}

const readText = (path: string) => String(readPlainFileSync(path, MAX_DEFINITION) ?? '')
const idOfPath = (path: string) => createHash('sha1').update(path).digest('hex').slice(0, 16)
const versionOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32)

export const readDefinition = (path: string, scope: AgentScope) =>
  parseDefinition(readText(path), path, scope)
export function parseDefinition(text: string, path: string, scope: AgentScope): AgentDefinition {
  const found = parseFrontMatter(text)
  if (!found) throw new Error('The file has no head with the name of an agent.')
  const { fields, body } = found
  const agent = readAgent(fields, body, basename(path, '.md'), scope)
  return { ...agent, id: agent.id || idOfPath(path), path, version: versionOf(text) }
}
/** Reads an agent from the fields of its file. Gives it the usual values for those that are missing or make no sense. */
export function readAgent(
  fields: FrontMatter['fields'],
  instructions: string,
  handle: string,
  scope: AgentScope,
): AgentDefinition {
  const known = new Set<string>(FIELDS)
  const extra = Object.entries(fields).filter(([key]) => !known.has(key))
  const optional = (key: (typeof FIELDS)[number]) =>
    textOf(fields[key]) ? { [key]: textOf(fields[key]) } : {}
  return {
    id: textOf(fields.id),
    scope,
    name: textOf(fields.name) || handle,
    handle,
    description: textOf(fields.description),
    avatar: over({ icon: 'bot', color: 'gray' }, fields.avatar),
    promptMode: fields.promptMode === 'replace' ? 'replace' : 'append',
    instructions: instructions.trimEnd(),
    skills: textsOf(fields.skills),
    runtimeSkills: fields.runtimeSkills !== false,
    tools: readPolicy(fields.tools),
    calling: readCalling(fields.calling),
    run: readRun(fields.run),
    enabled: fields.enabled !== false,
    source: 'orvo',
    extraFrontmatter: Object.fromEntries(extra),
    ...optional('runtime'),
    ...optional('model'),
    ...optional('effort'),
    ...optional('speed'),
    ...optional('account'),
  }
}

function toFrontMatter(agent: AgentDefinition): FrontMatter {
  const known = Object.fromEntries(FIELDS.map(key => [key, agent[key]]))
  return { fields: { ...agent.extraFrontmatter, ...known }, body: agent.instructions.trimEnd() }
}

/** Data about agents that isn't stored in their files. */
export interface KnownAgents {
  /** Tells if the person trusts this version of a file. A project's files may come from anybody. */
  isTrusted(version: string): boolean
  trust(version: string): void
  /**
   * Returns the file in which an agent was saved. It tells the original from a copy, because copying a file by hand also copies
   * its id.
   */
  findFile(id: string): string | null
  noteFile(id: string, path: string): void
  /**
   * Lists agents that are turned off on this computer only. That isn't stored in a project's file, because everybody who works on
   * the project shares it.
   */
  listOff(): readonly string[]
  switchOff(id: string, isOff: boolean): void
}
const NOTHING_FOREIGN: KnownAgents = {
  isTrusted: () => true,
  trust() {},
  findFile: () => null,
  noteFile() {},
  listOff: () => [],
  switchOff() {},
}

/** Returns when a file was created. Where the file system doesn't know that, returns its last change. */
function readCreationTime(path: string): number {
  const { birthtimeMs = 0, mtimeMs = 0 } = statSync(path, { throwIfNoEntry: false }) ?? {}
  return birthtimeMs || mtimeMs
}

/** Custom agents. They are stored as Markdown files, which people may also edit by hand. */
export class AgentDefinitions {
  readonly skills: Skills

  constructor(
    private readonly listProjects: () => Project[],
    private readonly known = NOTHING_FOREIGN,
  ) {
    this.skills = new Skills(listProjects)
  }

  /** Returns all folders that may contain agents, whether they exist or not. */
  listFolders(): string[] {
    return this.scopes().map(scope => this.folderOf(scope))
  }
  /** Returns the folder of the agent's project. Null for an agent that belongs to no project. */
  rootOf(scope: AgentScope): string | null {
    if (scope.kind === 'global') return null
    const project = this.listProjects().find(({ id }) => id === scope.projectId)
    if (!project) throw new Error('The project of this agent is no longer known.')
    return project.path
  }
  private folderOf(scope: AgentScope): string {
    const root = this.rootOf(scope)
    return root ? join(root, '.orvo', 'agents') : join(homedir(), '.config', 'orvo', 'agents')
  }
  /** Returns the file in which an agent is saved. */
  fileOf({ handle, scope }: Pick<AgentDefinition, 'handle' | 'scope'>): string {
    return join(this.folderOf(scope), `${handle}.md`)
  }
  private requireOwnFolder(scope: AgentScope): void {
    requireInside(this.rootOf(scope), this.folderOf(scope))
  }
  scopes(): AgentScope[] {
    const projects = this.listProjects().map(({ id }): AgentScope => ({ kind: 'project', projectId: id }))
    return [{ kind: 'global' }, ...projects]
  }

  list(): { agents: AgentDefinition[]; issues: AgentLoadIssue[] } {
    const agents: AgentDefinition[] = []
    const issues: AgentLoadIssue[] = []
    for (const scope of this.scopes()) {
      const folder = this.folderOf(scope)
      let names: string[] = []
      try {
        if (existsSync(folder)) names = readdirSync(folder).filter(name => name.endsWith('.md'))
      } catch (error) {
        issues.push({ path: folder, message: (error as Error).message })
      }
      for (const name of names.toSorted()) {
        const path = join(folder, name)
        try {
          agents.push(this.read(path, scope))
        } catch (error) {
          issues.push({ path, message: (error as Error).message })
        }
      }
    }
    return { agents: this.withSwitches(this.separateCopies(agents)), issues }
  }
  private withSwitches(agents: AgentDefinition[]): AgentDefinition[] {
    const off = this.known.listOff()
    return agents.map(agent => (off.includes(agent.id) ? { ...agent, enabled: false } : agent))
  }
  /** If a file was copied by hand, the copy has the same id. Gives the copy an id of its own. */
  private separateCopies(agents: readonly AgentDefinition[]): AgentDefinition[] {
    const owners = new Map<string, string>()
    for (const { id, path } of agents) {
      const first = owners.get(id)
      // The copy is the file that was created later.
      if (!first || readCreationTime(path!) < readCreationTime(first)) owners.set(id, path!)
    }
    const isDouble = agents.length > owners.size
    if (!isDouble) return [...agents]
    for (const { id, path } of agents) if (this.known.findFile(id) === path) owners.set(id, path)
    // Remembers which file keeps the id. Otherwise, it could be another one the next time, if the projects are listed in another
    // order.
    for (const [id, path] of owners)
      if (this.known.findFile(id) !== path && agents.some(other => other.id === id && other.path !== path))
        this.known.noteFile(id, path)
    return agents.map(agent =>
      owners.get(agent.id) === agent.path ? agent : { ...agent, id: idOfPath(agent.path!) },
    )
  }
  private read(path: string, scope: AgentScope): AgentDefinition {
    const agent = readDefinition(path, scope)
    const wrong = validateAgentHandle(agent.handle, scope, [])
    if (wrong) throw new Error(`${wrong}: it is the name of the file. Rename it.`)
    const isForeign = scope.kind === 'project' && !this.known.isTrusted(agent.version!)
    return isForeign ? { ...agent, foreign: true } : agent
  }
  find(id: string): AgentDefinition {
    const agent = this.list().agents.find(known => known.id === id)
    if (!agent) throw new Error('This agent no longer exists.')
    return agent
  }

  /** Returns the file of another app from which an agent was imported. */
  sourceOf({ extraFrontmatter, scope }: AgentDefinition): string | null {
    const { importedFrom } = extraFrontmatter
    return typeof importedFrom === 'string' ? resolve(this.rootOf(scope) ?? homedir(), importedFrom) : null
  }
  /**
   * Notes the file from which an agent was imported. The path is relative to the project, so that it is the same for everybody
   * who works on it.
   */
  private withSource(agent: AgentDefinition, source: string | null): AgentDefinition {
    if (!source) return agent
    const { importedFrom: _, ...extra } = agent.extraFrontmatter
    const root = this.rootOf(agent.scope)
    const name = !root ? source : isPathInside(source, root) && relative(root, source).replaceAll('\\', '/')
    return { ...agent, extraFrontmatter: { ...extra, ...(name && { importedFrom: name }) } }
  }

  /**
   * Saves an agent. If the person doesn't trust its file yet, saving doesn't change that, unless they remove the mark `foreign`.
   */
  save(agent: AgentDefinition): AgentDefinition {
    const { agents } = this.list()
    const before = agent.id ? agents.find(({ id }) => id === agent.id) : undefined
    const isForeign = agent.foreign && before?.foreign
    const isMoved = before && !isSameAgentScope(before.scope, agent.scope)
    const given = this.withSource(
      // An agent that isn't trusted loses its rights when it is moved out of its project. In the new place, nobody would see that
      // it came from somebody else.
      isForeign && isMoved ? { ...agent, tools: withoutTrust(agent.tools) } : agent,
      this.sourceOf(before ?? agent),
    )
    if (given.source === 'builtin') throw new Error('Built-in agents can’t be changed.')
    if (!given.name.trim()) throw new Error('Name is required')
    const wrong = validateAgentHandle(given.handle, given.scope, agents, given.id)
    if (wrong) throw new KnownError(wrong, 'wrongAgentHandle')
    if (given.version && given.version !== before?.version)
      throw new KnownError('The file of this agent was changed outside Orvo.', 'agentFileChanged')
    const id = given.id || randomUUID()
    const folder = this.folderOf(given.scope)
    for (const { scope } of before ? [given, before] : [given]) this.requireOwnFolder(scope)
    // The file's name consists only of the handle, which was checked.
    const path = this.fileOf(given)
    const old: FrontMatter = before ? toFrontMatter(before) : { fields: {}, body: '' }
    // Without an id in the file, the agent's id comes from the file's path. That path changes now, so the id is written into the
    // new file.
    if (before?.path !== path) delete old.fields.id
    // A file that couldn't be read isn't listed as an agent, but it mustn't be overwritten either.
    if (before?.path !== path && existsSync(path))
      throw new KnownError(
        `The handle '${given.handle}' belongs to ${path}, which could not be read.`,
        'wrongAgentHandle',
      )
    const text = changeFrontMatter(
      before?.path ? readText(before.path) : '',
      old,
      toFrontMatter({ ...given, id }),
    )
    mkdirSync(folder, { recursive: true })
    // Writes to a temporary file first, so that the old one is still intact after a crash.
    const next = `${path}.new`
    // The project may contain a link with this name, and writing would change what it leads to.
    removeFileSync(next)
    try {
      writeFileSync(next, text, { flag: 'wx' })
      moveSync(next, path)
    } catch (error) {
      removeFileSync(next)
      throw error
    }
    if (before?.path && before.path !== path)
      try {
        removeFileSync(before.path)
      } catch (error) {
        // The old file can't be removed, so the new one is. Otherwise, the agent would have two files.
        removeFileSync(path)
        throw error
      }
    this.known.noteFile(id, path)
    const [saved] = this.withSwitches([{ ...readDefinition(path, given.scope), id }])
    if (isForeign && !isMoved) return { ...saved!, foreign: true }
    this.known.trust(versionOf(text))
    return saved!
  }
  setEnabled(id: string, enabled: boolean): void {
    this.known.switchOff(id, !enabled)
    const agent = this.find(id)
    // The agent was turned off in its file, so the file has to be changed.
    if (enabled && !agent.enabled) this.save({ ...agent, enabled })
  }
  delete(id: string): void {
    const { path, scope } = this.find(id)
    this.requireOwnFolder(scope)
    removeFileSync(path!)
  }
}
