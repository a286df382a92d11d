import { z } from 'zod';

const printedSchema = z.object({ type: z.literal('printed'), text: z.string() });

/** The host of the kernel hands on what is printed in its own process, as with models that run there. */
export function tellPrinted(event: unknown): void {
  const printed = printedSchema.safeParse(event);
  if (printed.success) console.log(printed.data.text);
}
