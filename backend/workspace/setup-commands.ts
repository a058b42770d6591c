import { readdir } from 'node:fs/promises'
import type { Project, ProjectSetupCommand } from '@shared/contract/workspace.ts'

interface Proposal {
  /** The file that asks for this, and what its command makes. */
  file: string
  makes: string
  label: string
  command: string
}
const PROPOSALS: readonly Proposal[] = [
  { file: 'pnpm-lock.yaml', makes: 'node_modules', label: 'Install packages', command: 'pnpm install' },
  { file: 'yarn.lock', makes: 'node_modules', label: 'Install packages', command: 'yarn install' },
  { file: 'bun.lock', makes: 'node_modules', label: 'Install packages', command: 'bun install' },
  { file: 'package-lock.json', makes: 'node_modules', label: 'Install packages', command: 'npm ci' },
  { file: 'package.json', makes: 'node_modules', label: 'Install packages', command: 'npm install' },
  { file: 'uv.lock', makes: '.venv', label: 'Install Python packages', command: 'uv sync' },
  { file: 'poetry.lock', makes: '.venv', label: 'Install Python packages', command: 'poetry install' },
  { file: 'composer.json', makes: 'vendor', label: 'Install PHP packages', command: 'composer install' },
  { file: 'Gemfile', makes: 'vendor', label: 'Install gems', command: 'bundle install' },
]

/** What a new project probably needs before its scripts run. Nothing is run here. */
export async function proposeSetupCommands(project: Project): Promise<ProjectSetupCommand[]> {
  const names = new Set(await readdir(project.path))
  const labels = new Set<string>()
  return PROPOSALS.filter(({ file, makes, label }) => {
    if (!names.has(file) || names.has(makes) || labels.has(label)) return false
    labels.add(label)
    return true
  }).map(({ file, makes, label, command }) => ({
    id: command.replaceAll(' ', '-'),
    label,
    reason: `${file} is there, but ${makes} isn't yet.`,
    command,
    cwd: project.path,
  }))
}
