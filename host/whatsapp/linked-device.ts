/** A connection to WhatsApp as one of the devices that the doctor's phone has linked. */
export interface LinkedDevice {
  /** Fails when nobody uses WhatsApp with this number: the country code and the number, digits only. */
  sendPdf(phoneDigits: string, pdf: { data: Uint8Array; fileName: string; caption?: string }): Promise<void>
  /** Takes this device off the phone's list, and ends the connection. */
  logOut(): Promise<void>
  end(): void
}

export interface LinkedDeviceEvents {
  /** A new text for the QR code, until the phone has scanned one. */
  qrCode(text: string): void
  opened(phoneNumber: string | null): void
  /** `loggedOut` when the phone has taken this device off its list. */
  closed(loggedOut: boolean): void
}

/** What links this computer to the phone, kept between starts of the program. */
export interface Pairing {
  exists(): boolean
  forget(): Promise<void>
}

export interface LinkedDeviceClient {
  pairing: Pairing
  connect(events: LinkedDeviceEvents): Promise<LinkedDevice>
}
