import { getStorage } from '../platform'
import { clearLocalUserData } from '../request'

const USER_ID_KEY = 'nalvoscribe-user-uuid'

/**
 * Lets nobody see what another user left in this page: when it isn't the user of before, the page is emptied and
 * starts anew. False then.
 */
export async function isUserOfThisPage(uuid: string): Promise<boolean> {
  const { session } = getStorage()
  const lastUser = session.get(USER_ID_KEY)
  if (lastUser === uuid) return true
  if (lastUser) await clearLocalUserData()
  session.set(USER_ID_KEY, uuid)
  if (lastUser) window.location.replace(`/${window.location.search}`)
  return !lastUser
}
