/*
 * Reads and writes text files of the project. Both steps get their path from the same check, which
 * refuses an empty name or one outside the project, before they touch the disk. The results are
 * handed to `keep`.
 */
import { appendFile, mkdir, open, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { resolveInside } from '../../agents/resolve-inside.ts'
import { filledText, keep, type NodeContext, numberField, projectOf, type RunNode } from '../run-context.ts'

const MAX_READ = 50 * 1024 * 1024

/** Files of a project are named from its folder, and nothing outside can be named. */
function fileOfProject(context: NodeContext): string {
  const name = filledText(context, 'path').trim()
  if (!name) throw new Error('There is no path.')
  const path = resolveInside(projectOf(context).path, name)
  if (path === null) throw new Error(`${name} lies outside the project.`)
  return path
}

const readFile: RunNode = async context => {
  const file = await open(fileOfProject(context))
  try {
    const { size } = await file.stat()
    // The limit is applied before the size check, so the beginning of a huge file can still be
    // read: 10.7 of 1000 bytes gives a length of 10.
    const length = Math.min(size, Math.floor(numberField(context, 'maxBytes') ?? size))
    if (length > MAX_READ) throw new Error('The file is longer than 50 MB. “Max bytes” reads its beginning.')
    // The file may have shrunk since its size was taken, so only the bytes that were read are
    // decoded, not the zeros behind them.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0)
    return keep(context, buffer.toString('utf8', 0, bytesRead))
  } finally {
    await file.close()
  }
}
const writeNode: RunNode = async context => {
  const path = fileOfProject(context)
  const content = filledText(context, 'content')
  const { createParentDirs, mode } = context.node.data
  // Folders are created unless the option is exactly false.
  if (createParentDirs !== false) await mkdir(dirname(path), { recursive: true })
  if (mode === 'append') await appendFile(path, content)
  else
    await writeFile(path, content, { flag: mode === 'overwrite' ? 'w' : 'wx' }).catch((error: unknown) => {
      // The flag 'wx' makes the write itself fail if the file exists, so no separate check can be
      // outrun. Other errors pass unchanged.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      throw new Error('This file exists already. Choose “Overwrite” or “Append” to change it.')
    })
  return keep(context, { path, bytes: Buffer.byteLength(content), mode })
}

export const fileNodes = { readFileAction: readFile, writeFileAction: writeNode } satisfies Record<
  string,
  RunNode
>
