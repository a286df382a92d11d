/**
 * Lays out a board on which a 555 timer switches a LED on and off without end. C1 charges through
 * R1 and R2 and discharges through R2 alone, and the timer turns round whenever the level on C1
 * reaches one of its two thresholds. The pulse decides the size of R2, and the color goes to the
 * LED. The parts are joined by net names, so a name has to change at each of its places.
 */
export const defaultParams = { pulse: 0.5, color: 'red' };

/** A light that blinks. A pulse has seconds. */
export default function Blinker({
  pulse,
  color,
}: typeof defaultParams) {
  const capacitance = 10e-6;
  // The timer's low time is ln 2 * R2 * C1, solved here for R2 in whole kilohms. 0.5 s gives 72135
  // ohms, so "72k". Charging also passes the 1k of R1, so the light is on for 0.506 s and off for
  // 0.499 s.
  const discharge = Math.round(
    pulse / (Math.LN2 * capacitance) / 1000,
  );
  // TRIG and THRES share net.LEVEL, which makes the timer start itself again. R1 keeps DISCH from
  // shorting the supply.
  return (
    <board width="32mm" height="22mm">
      <chip
        name="U1"
        manufacturerPartNumber="NE555"
        footprint="soic8"
        pinLabels={{
          pin1: 'GND',
          pin2: 'TRIG',
          pin3: 'OUT',
          pin4: 'RESET',
          pin5: 'CTRL',
          pin6: 'THRES',
          pin7: 'DISCH',
          pin8: 'VCC',
        }}
        schPinArrangement={{
          leftSide: {
            pins: ['DISCH', 'THRES', 'TRIG'],
            direction: 'top-to-bottom',
          },
          rightSide: {
            pins: ['VCC', 'RESET', 'OUT', 'CTRL', 'GND'],
            direction: 'top-to-bottom',
          },
        }}
        schWidth={1.4}
        connections={{
          VCC: 'net.VCC',
          RESET: 'net.VCC',
          OUT: 'net.OUT',
          DISCH: 'net.DISCHARGE',
          THRES: 'net.LEVEL',
          TRIG: 'net.LEVEL',
          GND: 'net.GND',
        }}
      />
      <resistor
        name="R1"
        resistance="1k"
        footprint="0603"
        pcbX={-6.5}
        pcbY={4}
        schX={-2.6}
        schY={2}
        schRotation={90}
        connections={{
          pin1: 'net.DISCHARGE',
          pin2: 'net.VCC',
        }}
      />
      <resistor
        name="R2"
        resistance={`${discharge}k`}
        footprint="0603"
        pcbX={-6.5}
        pcbY={0}
        schX={-2.6}
        schY={0}
        schRotation={90}
        connections={{
          pin1: 'net.LEVEL',
          pin2: 'net.DISCHARGE',
        }}
      />
      <capacitor
        name="C1"
        capacitance={capacitance}
        footprint="0805"
        pcbX={-6.5}
        pcbY={-4}
        schX={-2.6}
        schY={-2}
        schRotation={270}
        connections={{
          pin1: 'net.LEVEL',
          pin2: 'net.GND',
        }}
      />

      <pinheader
        name="J1"
        manufacturerPartNumber="2.54-1x2"
        pinCount={2}
        footprint="pinrow2"
        pcbX={-12.5}
        pcbRotation={90}
        schX={-5.5}
        connections={{ pin1: 'net.VCC', pin2: 'net.GND' }}
      />
      <resistor
        name="R3"
        resistance="330"
        footprint="0603"
        pcbX={7.5}
        pcbY={3}
        schX={3.4}
        connections={{
          pin1: 'net.OUT',
          pin2: 'net.LIGHT',
        }}
      />
      <led
        name="D1"
        color={color}
        footprint="0805"
        pcbX={12}
        schX={5.4}
        connections={{
          anode: 'net.LIGHT',
          cathode: 'net.GND',
        }}
      />
    </board>
  );
}
