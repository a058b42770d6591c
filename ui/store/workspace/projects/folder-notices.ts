import type { Project, WorkspaceEvents } from '@shared/contract/workspace.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { abbreviateHomePath } from '@/model/app/texts/home-path.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { recordError } from '../../app/app-log.ts'

async function abbreviate(path: string): Promise<string> {
  const home = getActivePlatformAdapter().paths.homeDir()
  return abbreviateHomePath(path, await home.catch(() => ''))
}

/** Tells that a project has another folder now. `chooseAgain` lets the person correct that. */
export async function tellFolderFound(
  { name, path }: Pick<Project, 'name' | 'path'>,
  chooseAgain?: () => unknown,
): Promise<void> {
  useToastQueue().add({
    title: `${name} found`,
    description: `Now at ${await abbreviate(path)}`,
    icon: 'i-lucide-circle-check',
    actions: chooseAgain && [
      {
        label: 'Choose another folder',
        color: 'neutral',
        variant: 'outline',
        onClick: () => void chooseAgain(),
      },
    ],
  })
}

/** Offers to go on with the tasks and scripts of a project whose repository was cloned anew or copied. */
export async function offerFormer(
  state: AppState,
  { former: { id, name, path }, path: now }: WorkspaceEvents['projects:former-found'],
  relocate: (projectId: string, path: string) => Promise<string>,
): Promise<void> {
  const takeOver = () =>
    relocate(id, now).then(
      found => tellFolderFound({ name, path: found }),
      (error: unknown) => recordError(state, 'projects', error),
    )
  useToastQueue().add({
    id: `former-project:${id}`,
    title: `Tasks and scripts of ${name} found`,
    description: `The same repository was a project in ${await abbreviate(path)}.`,
    icon: 'i-lucide-history',
    // The notice stays until it is closed, because the offer isn't made again.
    duration: 0,
    actions: [
      { label: 'Use them here', color: 'neutral', variant: 'outline', onClick: () => void takeOver() },
    ],
  })
}
