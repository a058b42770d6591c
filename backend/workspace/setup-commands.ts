import { readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Project, ProjectSetupCommand } from '@shared/contract/workspace.ts'
import { nameFew } from '@shared/count-text.ts'
import { readPlainFile } from '../read-plain-file.ts'
import { resolveInside } from '../resolve-inside.ts'

interface Proposal {
  /** File by which it is seen that the command is needed, and the folder that the command creates. */
  file: string
  makes: string
  label: string
  command: string
}
/** Commands that a new project may need. If several have the same label, only the first is proposed. */
const PROPOSALS: readonly Proposal[] = [
  { file: 'pnpm-lock.yaml', makes: 'node_modules', label: 'Install packages', command: 'pnpm install' },
  { file: 'yarn.lock', makes: 'node_modules', label: 'Install packages', command: 'yarn install' },
  { file: 'bun.lock', makes: 'node_modules', label: 'Install packages', command: 'bun install' },
  { file: 'bun.lockb', makes: 'node_modules', label: 'Install packages', command: 'bun install' },
  { file: 'package-lock.json', makes: 'node_modules', label: 'Install packages', command: 'npm ci' },
  { file: 'uv.lock', makes: '.venv', label: 'Install Python packages', command: 'uv sync' },
  { file: 'composer.lock', makes: 'vendor', label: 'Install PHP packages', command: 'composer install' },
]
/**
 * Further commands, only for the project's own folder. Without a lock file, a package in a subfolder can't be told from a project
 * of its own.
 */
const TOP_PROPOSALS: readonly Proposal[] = [
  ...PROPOSALS,
  { file: 'package.json', makes: 'node_modules', label: 'Install packages', command: 'npm install' },
  { file: 'composer.json', makes: 'vendor', label: 'Install PHP packages', command: 'composer install' },
]

const LISTS: Readonly<Record<string, [manifest: string, members: readonly string[]]>> = {
  node_modules: [
    'package.json',
    ['dependencies', 'devDependencies', 'optionalDependencies', 'peerDependencies', 'workspaces'],
  ],
  vendor: ['composer.json', ['require', 'require-dev']],
}
const MAX_MANIFEST = 16 * 1024 * 1024
/**
 * Tells if the project's manifest lists any packages. If the manifest can't be read, the answer is yes, and the command has to
 * find out.
 */
async function needsPackages(folder: string, makes: string): Promise<boolean> {
  const [manifest, members] = LISTS[makes] ?? []
  if (!manifest) return true
  try {
    const listed = JSON.parse(String(await readPlainFile(join(folder, manifest), MAX_MANIFEST))) as Record<
      string,
      unknown
    >
    return members!.some(member => Object.keys(listed[member] ?? {}).length > 0)
  } catch {
    return true
  }
}

async function proposeFor(folder: string, project: Project): Promise<ProjectSetupCommand[]> {
  const names = new Set(await readdir(folder).catch((): string[] => []))
  const isTop = folder === project.path
  const labels = new Set<string>()
  const wanted = (isTop ? TOP_PROPOSALS : PROPOSALS).filter(({ file, makes, label }) => {
    if (!names.has(file) || names.has(makes) || labels.has(label)) return false
    labels.add(label)
    return true
  })
  const isNeeded = await Promise.all(wanted.map(({ makes }) => needsPackages(folder, makes)))
  return wanted
    .filter((_, index) => isNeeded[index])
    .map(({ file, makes, label, command }) => ({
      id: `${folder}:${command}`,
      label: isTop ? label : `${label} of ${basename(folder)}`,
      reason: `${file} is there, but ${makes} isn't yet.`,
      command,
      cwd: folder,
    }))
}

/** Git clones a repository without the files of its submodules, and a build fails there without a clear reason. */
async function proposeSubmodules(cwd: string): Promise<ProjectSetupCommand[]> {
  const listed = String((await readPlainFile(join(cwd, '.gitmodules'), MAX_MANIFEST).catch(() => null)) ?? '')
  const empty: string[] = []
  for (const [, path = ''] of listed.matchAll(/^\s*path\s*=\s*(.*\S)/gm)) {
    const folder = resolveInside(cwd, path)
    if (folder && (await readdir(folder).catch(() => null))?.length === 0) empty.push(path)
  }
  if (!empty.length) return []
  const command = 'git submodule update --init --recursive'
  const reason = `Submodules without files: ${nameFew(empty)}.`
  return [{ id: `${cwd}:${command}`, label: 'Fetch submodules', reason, command, cwd }]
}

/** Returns commands that a new project probably needs before its scripts can run. They are only proposed to the person. */
export async function proposeSetupCommands(project: Project): Promise<ProjectSetupCommand[]> {
  const folders = new Set([project.path, ...project.scriptGroups.map(({ path }) => path)])
  const found = await Promise.all([...folders].map(folder => proposeFor(folder, project)))
  return [...(await proposeSubmodules(project.path)), ...found.flat()]
}
