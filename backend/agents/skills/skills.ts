import { lstatSync, mkdirSync, readdirSync, statSync, unlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AgentScope } from '@shared/agents/agent-definition.ts'
import { isSameAgentScope } from '@shared/agents/agent-handle.ts'
import { validateSkillName } from '@shared/agents/skill-name.ts'
import type { NewSkill, Skill } from '@shared/contract/agent-tools.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { fileNameOf, isPathInside } from '@shared/paths.ts'
import { removeSync } from '@system/files.ts'
import { toRealPath } from '@system/places.ts'
import { readPlainFileSync } from '../../read-plain-file.ts'
import { requireInside } from '../../resolve-inside.ts'
import { changeFrontMatter, parseFrontMatter } from '../definitions/front-matter.ts'

const MAX_SKILL = 1024 * 1024
const FILE = 'SKILL.md'
/** Folders with skills of other apps. Orvo can use these skills, but doesn't change them. */
const OTHERS = [join('.agents', 'skills'), join('.claude', 'skills')]

interface SkillFolder {
  path: string
  source: AgentScope
  readOnly: boolean
}

function describe(path: string): { name?: string; description: string } {
  try {
    const text = readPlainFileSync(path, MAX_SKILL)
    if (!text) return { description: 'The file is too long to be a skill.' }
    const { description, name } = parseFrontMatter(String(text))?.fields ?? {}
    const about = typeof description === 'string' ? description.trim() : ''
    return { description: about, ...(typeof name === 'string' && name.trim() && { name: name.trim() }) }
  } catch (error) {
    return { description: `Its head can’t be read: ${(error as Error).message}` }
  }
}

/** Skills that agents can use. Each is a folder with a file SKILL.md, in the home folder or in a project. */
export class Skills {
  constructor(private readonly listProjects: () => Project[]) {}

  private homeOf(scope: AgentScope): string {
    const root = this.rootOf(scope)
    return root ? join(root, '.orvo', 'skills') : join(homedir(), '.config', 'orvo', 'skills')
  }
  private rootOf(scope: AgentScope): string | null {
    if (scope.kind === 'global') return null
    const project = this.listProjects().find(({ id }) => id === scope.projectId)
    if (!project) throw new Error('The project of this skill is no longer known.')
    return project.path
  }
  private places(): SkillFolder[] {
    const scopes: [AgentScope, string][] = [
      [{ kind: 'global' }, homedir()],
      ...this.listProjects().map(({ id, path }): [AgentScope, string] => [
        { kind: 'project', projectId: id },
        path,
      ]),
    ]
    return scopes.flatMap(([source, root]) => {
      const folders = [
        { path: this.homeOf(source), source, readOnly: false },
        ...OTHERS.map(folder => ({ path: join(root, folder), source, readOnly: true })),
      ]
      // A project's files may come from anybody, and a link among them could show other files of this computer. The project's own
      // path is real already.
      const isInProject = ({ path }: SkillFolder) => isPathInside(toRealPath(path), root)
      return source.kind === 'global' ? folders : folders.filter(isInProject)
    })
  }
  /**
   * Returns the folders in which changes have to be noticed: those that may contain skills, and those of the skills themselves.
   */
  listFolders(): string[] {
    return [...this.places().map(({ path }) => path), ...this.list().map(({ dir }) => dir)]
  }

  list(): Skill[] {
    return this.places().flatMap(({ path, readOnly, source }) => {
      let names: string[] = []
      try {
        names = readdirSync(path).toSorted()
      } catch {
        // The folder doesn't exist.
      }
      return names.flatMap((name): Skill[] => {
        const dir = join(path, name)
        const skillMdPath = join(dir, FILE)
        // A single skill of a project may be such a link, too.
        const isOurs = source.kind === 'global' || !isLink(dir)
        if (!isOurs || !isFile(skillMdPath)) return []
        return [{ name, ...describe(skillMdPath), dir, skillMdPath, source, readOnly }]
      })
    })
  }
  /**
   * Returns the skills that were created in Orvo for all projects or this one. Agents don't search Orvo's folder for skills, so
   * their prompts have to name these.
   */
  listOwn(projectId: string | undefined): Skill[] {
    const isHere = ({ source }: Skill) => source.kind === 'global' || source.projectId === projectId
    return this.list().filter(skill => !skill.readOnly && isHere(skill))
  }
  private find(path: string): Skill {
    const skill = this.list().find(({ skillMdPath }) => skillMdPath === path)
    if (!skill) throw new Error('This skill no longer exists.')
    return skill
  }
  read(path: string): string {
    const text = readPlainFileSync(this.find(path).skillMdPath, MAX_SKILL)
    if (!text) throw new Error('The file is too long to be shown.')
    return String(text)
  }
  save({ body, description, name, scope }: NewSkill): Skill {
    const wrong = validateSkillName(name)
    if (wrong) throw new Error(wrong)
    const home = this.homeOf(scope)
    const dir = join(home, name)
    requireInside(this.rootOf(scope), home)
    mkdirSync(home, { recursive: true })
    try {
      mkdirSync(dir)
    } catch (error) {
      const isTaken = (error as NodeJS.ErrnoException).code === 'EEXIST'
      throw isTaken ? new Error('A skill with this name already exists') : error
    }
    const head = { fields: { name, description: description.trim() }, body }
    const path = join(dir, FILE)
    try {
      writeFileSync(path, changeFrontMatter('', { fields: {}, body: '' }, head), { flag: 'wx' })
    } catch (error) {
      // Removes the folder again, because an empty one would block the skill's name.
      removeSync(dir)
      throw error
    }
    return this.find(path)
  }
  delete(path: string): void {
    const { dir, readOnly, source } = this.find(path)
    if (readOnly) throw new Error('This skill belongs to another tool. Delete it there.')
    requireInside(this.rootOf(source), this.homeOf(source))
    // If the skill is a link, only the link is removed, and not the folder that it leads to.
    if (isLink(dir)) unlinkSync(dir)
    else removeSync(dir)
  }

  /**
   * Returns the skills that an agent names. If a project has a skill with the same name as a global one, the project's is used.
   */
  findNamed(entries: readonly string[], scope: AgentScope): Skill[] {
    if (!entries.length) return []
    const skills = this.list().filter(
      ({ source }) => source.kind === 'global' || isSameAgentScope(source, scope),
    )
    const found = entries.map(entry => {
      const named = skills.filter(
        ({ dir, skillMdPath }) => skillMdPath === entry || fileNameOf(dir) === entry,
      )
      return named.find(({ source }) => source.kind === 'project') ?? named[0]
    })
    return [...new Set(found)].filter(skill => skill !== undefined)
  }
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false
}
function isFile(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isFile() === true && !isLink(path)
  } catch {
    return false
  }
}
