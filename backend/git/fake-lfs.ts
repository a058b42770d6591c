import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { quoteWord } from '@system/shells.ts'
import type { TestRepository } from './test-repository.ts'

const STORE = 'store=$(git config lfs.storage || echo "$(git rev-parse --git-common-dir)/lfs")/objects'
const CLEAN = `#!/bin/sh
${STORE}
mkdir -p "$store"
cat >"$store/new"
id=$(sha256sum <"$store/new" | cut -d' ' -f1)
size=$(wc -c <"$store/new")
mv "$store/new" "$store/$id"
printf 'version https://git-lfs.github.com/spec/v1\\noid sha256:%s\\nsize %s\\n' "$id" "$size"
`
/** Like the original, returns a text that is no pointer as it is, and fails if the content of a pointer is missing. */
const SMUDGE = `#!/bin/sh
${STORE}
text=$(cat)
id=$(echo "$text" | sed -n '2s/^oid sha256://p')
if test "$id"; then cat "$store/$id"; else echo "$text"; fi
`

/** Lets a repository keep its models (*.bin) as Git LFS does: a filter stores each content that git reads from the disk. */
export function keepModelsByLfs(repo: TestRepository): { countStored: () => number } {
  repo.write('.git/clean', CLEAN)
  repo.write('.git/smudge', SMUDGE)
  for (const name of ['clean', 'smudge'])
    repo.git('config', `filter.lfs.${name}`, `sh ${quoteWord(join(repo.cwd, '.git', name))}`)
  repo.git('config', 'filter.lfs.required', 'true')
  repo.write('.gitattributes', '*.bin filter=lfs diff=lfs merge=lfs -text\n')
  return { countStored: () => readdirSync(join(repo.cwd, '.git/lfs/objects')).length }
}
