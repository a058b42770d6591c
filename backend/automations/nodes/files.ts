import { appendFile, mkdir, open, realpath, writeFile } from 'node:fs/promises'
import { dirname, relative, resolve, sep } from 'node:path'
import { filledText, keep, type NodeContext, numberField, projectOf, type RunNode } from '../run-context.ts'

const MAX_READ = 50 * 1024 * 1024

/** Where a path leads when the links on the way are followed; its end may not exist yet. */
async function followLinks(path: string): Promise<string> {
  const real = await realpath(path).catch(() => null)
  if (real) return real
  const parent = dirname(path)
  return parent === path ? path : resolve(await followLinks(parent), relative(parent, path))
}
/** Files of a project are named from its folder, and nothing outside can be named. */
export async function fileOfProject(context: NodeContext): Promise<string> {
  const name = filledText(context, 'path').trim()
  if (!name) throw new Error('There is no path.')
  const root = await realpath(projectOf(context).path)
  const path = await followLinks(resolve(root, name))
  if (!path.startsWith(root + sep)) throw new Error(`${name} lies outside the project.`)
  return path
}

const readFile: RunNode = async context => {
  const file = await open(await fileOfProject(context))
  try {
    const { size } = await file.stat()
    const length = Math.min(size, Math.floor(numberField(context, 'maxBytes') ?? size))
    if (length > MAX_READ) throw new Error('The file is longer than 50 MB. “Max bytes” reads its beginning.')
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0)
    return keep(context, buffer.toString('utf8', 0, bytesRead))
  } finally {
    await file.close()
  }
}
const writeNode: RunNode = async context => {
  const path = await fileOfProject(context)
  const content = filledText(context, 'content')
  const { createParentDirs, mode } = context.node.data
  if (createParentDirs !== false) await mkdir(dirname(path), { recursive: true })
  if (mode === 'append') await appendFile(path, content)
  else
    await writeFile(path, content, { flag: mode === 'overwrite' ? 'w' : 'wx' }).catch((error: unknown) => {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      throw new Error('This file exists already. Choose “Overwrite” or “Append” to change it.')
    })
  return keep(context, { path, bytes: Buffer.byteLength(content), mode })
}

export const fileNodes = { readFileAction: readFile, writeFileAction: writeNode } satisfies Record<
  string,
  RunNode
>
