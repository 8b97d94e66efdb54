import { getStorage } from '@/core/platform'

const KEY = 'nalvoscribe-last-user'

/** The user whose data is in the page's databases. Like them, and unlike the store, this survives a restart. */
interface LastUser {
  uuid: string
  workspaceIds: string[]
}

export function lastUser(): LastUser | null {
  try {
    const user = JSON.parse(getStorage().local.get(KEY) ?? '{}') as LastUser
    return Array.isArray(user.workspaceIds) ? user : null
  } catch {
    return null
  }
}

export function rememberUser(uuid: string, workspaceId: string | undefined): void {
  const workspaceIds = new Set(lastUser()?.workspaceIds)
  if (workspaceId) workspaceIds.add(workspaceId)
  getStorage().local.set(KEY, JSON.stringify({ uuid, workspaceIds: [...workspaceIds] }))
}

/**
 * The owner of the sessions that the service knows now. It answers 404 for those of another doctor, and of the same doctor's
 * other clinic, which would be taken for deleted ones.
 */
export function signedInOwner(): string {
  const { uuid = '', workspaceIds = [] } = lastUser() ?? {}
  return [uuid, ...workspaceIds.slice(-1)].join(' ')
}

/** Earlier versions stored only the doctor. */
export const isSignedInOwner = (owner: unknown) =>
  [signedInOwner(), lastUser()?.uuid].includes(owner as string)
