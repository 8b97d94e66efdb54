import type { BridgeObjects } from '../../host/bridge/contract.ts'
import { homeView } from './home-view.ts'
import { panelView } from './panel-view.ts'
import { signInScreen } from './sign-in-screen.ts'
import type { View } from './view.ts'

declare global {
  interface Window extends Pick<BridgeObjects, 'authApi' | 'loginPipApi' | 'nalvoscribeWebApi'> {}
}

const views: Record<string, () => View> = {
  '/main/': signInScreen,
  '/home/': () => homeView(goTo),
  '/login-pip/': panelView,
}

let current: View | null = null
let shownRoute = ''

/** Routes are kept in the address's fragment, and leave no history. */
function goTo(route: string): void {
  location.replace(`#${route}`)
  show()
}

function show(): void {
  const asked = location.hash.slice(1).replace(/\/*$/, '/')
  const route = views[asked] ? asked : '/main/'
  if (route === shownRoute) return
  shownRoute = route
  current?.stop?.()
  current = views[route]!()
  document.body.replaceChildren(current.element)
}

/** A doctor who is signed in comes here only when the application could not be loaded. */
async function leaveWhenSignedIn(): Promise<void> {
  if ((await window.authApi.getAuthToken()) && shownRoute === '/main/') goTo('/home/')
}

addEventListener('hashchange', show)
window.loginPipApi.onEnter(() => goTo('/login-pip/'))
window.loginPipApi.onExit((route) => goTo(route || '/main/'))
show()
if (shownRoute === '/main/') void leaveWhenSignedIn()
