import { getStorage } from '../platform'
import { clearLocalUserData, lastUser, rememberUser } from '../request'

const USER_ID_KEY = 'nalvoscribe-user-uuid'

/**
 * Keeps a user from seeing the previous user's data, even across a restart. When the user has changed, this clears the
 * local data, reloads the page and returns false.
 */
export async function isUserOfThisPage(uuid: string, workspaceId: string | undefined): Promise<boolean> {
  const { session } = getStorage()
  const hasChanged = [session.get(USER_ID_KEY), lastUser()?.uuid].some((last) => last && last !== uuid)
  if (hasChanged) await clearLocalUserData()
  session.set(USER_ID_KEY, uuid)
  rememberUser(uuid, workspaceId)
  if (hasChanged) window.location.replace(`/${window.location.search}`)
  return !hasChanged
}
