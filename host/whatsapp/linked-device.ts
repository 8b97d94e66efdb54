/** A connection to WhatsApp as one of the devices that the doctor's phone has linked. */
export interface LinkedDevice {
  /** `phoneDigits` includes the country code. Rejects if the number has no WhatsApp account. */
  sendPdf(phoneDigits: string, pdf: { data: Uint8Array; fileName: string; caption?: string }): Promise<void>
  /** Unlinks this device from the phone, and ends the connection. */
  logOut(): Promise<void>
  end(): void
}

export interface LinkedDeviceEvents {
  /** New QR code content. Emitted until the phone scans one. */
  qrCode(text: string): void
  opened(phoneNumber: string | null): void
  /** `loggedOut` is true if the phone has unlinked this device. */
  closed(loggedOut: boolean): void
}

/** The pairing credentials, which persist across restarts. */
export interface Pairing {
  exists(): boolean
  forget(): Promise<void>
}

export interface LinkedDeviceClient {
  pairing: Pairing
  connect(events: LinkedDeviceEvents): Promise<LinkedDevice>
}
