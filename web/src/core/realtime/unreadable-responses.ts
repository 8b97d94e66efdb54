import { ErrorCode, XhrIo } from '@firebase/webchannel-wrapper/webchannel-blob'
import { parseJson } from '@common/parse-json.ts'

const requests = XhrIo.prototype
// oxlint-disable-next-line typescript/unbound-method -- it is called on a request below
const { getLastErrorCode } = requests

/**
 * The database's client parses responses in an event handler. One that is not JSON, as a gateway or a Wi-Fi login page
 * sends, would throw there, and the client would wait for that transaction until the next reload, with all its other
 * work. This makes it a failed request.
 */
export function failOnUnreadableResponses(): void {
  requests.getResponseJson = function (this: XhrIo) {
    return (parseJson(this.getResponseText()) as object | undefined) ?? {}
  }
  requests.getLastErrorCode = function (this: XhrIo) {
    const code = getLastErrorCode.call(this)
    const isUnreadable = code === ErrorCode.NO_ERROR && parseJson(this.getResponseText()) === undefined
    return isUnreadable ? ErrorCode.HTTP_ERROR : code
  }
}
