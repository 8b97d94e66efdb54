import { useState, type ComponentProps } from 'react'
import { Input } from '@/core/ui'
import { CountryCodePicker } from './country-code-picker'
import { digitsOf, splitInternational, type PhoneValue } from './phone-number'

export interface PhoneFieldProps extends Omit<ComponentProps<typeof Input>, 'value' | 'onChange'> {
  value: PhoneValue
  onChange: (value: PhoneValue) => void
}

const MAX_DIGITS = 15

/** A dial-code picker beside the national number. Other props go to the number's input. */
export function PhoneField({ value, onChange, ...input }: PhoneFieldProps) {
  const [isTypingDialCode, setIsTypingDialCode] = useState(false)

  // A number typed or pasted with "+" picks its country: +65 9123 4567 would also be a valid Indian number.
  function changeText(text: string) {
    const digits = digitsOf(text).slice(0, MAX_DIGITS)
    const hasPlus = /^\D*\+/.test(text)
    const international = hasPlus ? splitInternational(`+${digits}`) : null
    setIsTypingDialCode(hasPlus && !international)
    onChange(international ?? { ...value, digits })
  }

  return (
    <div className="flex gap-2">
      <CountryCodePicker
        value={value.country}
        disabled={input.disabled}
        onChange={(country) => {
          setIsTypingDialCode(false)
          onChange({ ...value, country })
        }}
      />
      <Input
        type="tel"
        autoComplete="off"
        value={isTypingDialCode ? `+${value.digits}` : value.digits}
        onChange={(event) => changeText(event.target.value)}
        {...input}
      />
    </div>
  )
}
