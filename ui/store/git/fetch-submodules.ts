import { worktreeEnvId } from '@shared/project-envs.ts'
import type { Velmora } from '../useVelmora.ts'

export const FETCH_SUBMODULES = 'git submodule update --init --recursive'

/** Runs the command in a terminal, because it may ask for a password, and take minutes. */
export const fetchSubmodules = (
  store: Pick<Velmora, 'openCustomScriptInDedicatedTab'>,
  path: string,
): ReturnType<Velmora['openCustomScriptInDedicatedTab']> =>
  store.openCustomScriptInDedicatedTab({
    name: 'Fetch submodules',
    command: FETCH_SUBMODULES,
    cwd: path,
    envId: worktreeEnvId(path),
  })
