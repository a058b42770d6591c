import { readdir, readFile, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { ScriptGroup } from '@shared/contract/workspace.ts'
import { cargoScripts } from './cargo-scripts.ts'
import { justScripts } from './just-scripts.ts'
import { makeScripts } from './make-scripts.ts'
import { nodeScripts } from './node-scripts.ts'
import type { ScriptSource, SourceFolder } from './script-source.ts'

const SOURCES: readonly ScriptSource[] = [nodeScripts, cargoScripts, makeScripts, justScripts]
const SOURCE_FILES = new Set(SOURCES.flatMap(({ files }) => files))

/** Folders of what was installed or built. */
const SKIPPED = new Set([
  'node_modules',
  'target',
  'vendor',
  'dist',
  'build',
  'out',
  'venv',
  '__pycache__',
  'Pods',
])
const MAX_DEPTH = 6
const MAX_FOLDERS = 4000
const MAX_FILE_BYTES = 2 * 1024 * 1024

export function isScriptSourceFile(name: string): boolean {
  return SOURCE_FILES.has(name)
}

/** The project's folders that hold a file which may define scripts, nearest first. Links are not followed. */
async function findSourceFolders(root: string): Promise<SourceFolder[]> {
  const found: SourceFolder[] = []
  let level = ['']
  let seen = 0
  for (let depth = 0; level.length > 0 && depth <= MAX_DEPTH && seen < MAX_FOLDERS; depth++) {
    const next: string[] = []
    for (const relative of level.slice(0, MAX_FOLDERS - seen)) {
      seen++
      const path = join(root, relative)
      const entries = await readdir(path, { withFileTypes: true }).catch(error => {
        if (relative === '') throw error
        return []
      })
      const names = new Set(entries.map(({ name }) => name))
      if (entries.some(({ name }) => SOURCE_FILES.has(name))) found.push({ path, relative, names })
      for (const entry of entries)
        if (entry.isDirectory() && !entry.name.startsWith('.') && !SKIPPED.has(entry.name))
          next.push(join(relative, entry.name))
    }
    level = next.toSorted()
  }
  return found
}

async function readGroup(
  source: ScriptSource,
  folder: SourceFolder,
  projectId: string,
  inherited: string | undefined,
): Promise<ScriptGroup | null> {
  const file = source.files.find(name => folder.names.has(name))
  if (!file) return null
  const sourcePath = join(folder.path, file)
  try {
    if ((await stat(sourcePath)).size > MAX_FILE_BYTES) return null
    const found = source.read(await readFile(sourcePath, 'utf8'), folder)
    if (!found?.scripts.length) return null
    const id = `${projectId}:${source.type}:${folder.relative.replaceAll('\\', '/')}`
    const packageManager = found.packageManager ?? (source.type === 'node' ? inherited : undefined)
    return {
      id,
      label: found.label ?? basename(folder.path),
      path: folder.path,
      sourceType: source.type,
      ...(packageManager && { packageManager }),
      scripts: found.scripts.map(({ name, command, content }) => ({
        id: `${id}:${name}`,
        label: name,
        // A package of a workspace is run by the manager whose lock file lies above it.
        command:
          !found.packageManager && packageManager ? command.replace(/^npm /, `${packageManager} `) : command,
        cwd: folder.path,
        sourceType: source.type,
        sourceName: file,
        sourcePath,
        ...(content !== undefined && { scriptContent: content }),
      })),
    }
  } catch {
    // A file in the middle of an edit, say: its scripts come back with the next scan.
    return null
  }
}

/** Every script that the project's files define, grouped by the folder and kind of file. */
export async function scanScripts(root: string, projectId: string): Promise<ScriptGroup[]> {
  const folders = await findSourceFolders(root)
  const groups: ScriptGroup[] = []
  for (const folder of folders) {
    const above = groups.findLast(
      ({ sourceType, path, packageManager }) =>
        sourceType === 'node' && packageManager && folder.path.startsWith(`${path}/`),
    )
    for (const source of SOURCES) {
      const group = await readGroup(source, folder, projectId, above?.packageManager)
      if (group) groups.push(group)
    }
  }
  return groups
}
