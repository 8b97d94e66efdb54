/** Types for the parts of the package that index.ts uses. The package ships none. */
declare module 'oidc-provider' {
  import type { IncomingMessage, ServerResponse } from 'node:http'

  interface Context {
    oidc: {
      client: { clientId: string }
      session: { accountId: string }
      result?: { login?: object }
    }
  }

  class Grant {
    constructor(owner: { clientId: string; accountId: string })
    addOIDCScope(scope: string): void
    addResourceScope(resource: string, scope: string): void
    save(): Promise<string>
  }

  class Check {
    constructor(reason: string, description: string, check: (context: Context) => boolean)
    static REQUEST_PROMPT: true
    static NO_NEED_TO_PROMPT: false
  }

  export class Provider {
    constructor(issuer: string, configuration: object)
    Grant: typeof Grant
    callback(): (request: IncomingMessage, response: ServerResponse) => void
    interactionFinished(request: IncomingMessage, response: ServerResponse, result: object): Promise<void>
  }

  export const interactionPolicy: {
    Check: typeof Check
    base(): { get(name: 'login'): { checks: { add(check: Check): void } } }
  }
}
