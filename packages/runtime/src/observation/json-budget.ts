/** How many characters of JSON text may still follow. */
export interface JsonBudget {
  left: number;
}

/** Whether the value's JSON text fits. A value that doesn't is not walked to its end. */
export function fits(value: unknown, budget: JsonBudget): boolean {
  if (typeof value === 'object' && value !== null) {
    return Array.isArray(value) ? listFits(value, budget) : recordFits(value, budget);
  }
  const isLeaf = value === null || ['string', 'number', 'boolean'].includes(typeof value);
  return isLeaf && spend(JSON.stringify(value).length, budget);
}

function listFits(list: readonly unknown[], budget: JsonBudget): boolean {
  return list.every((item) => fits(item, budget)) && spend(list.length + 1, budget);
}

function recordFits(record: object, budget: JsonBudget): boolean {
  return Object.entries(record).every(
    ([key, value]) => fits(value, budget) && spend(key.length + 4, budget),
  );
}

function spend(characters: number, budget: JsonBudget): boolean {
  budget.left -= characters;
  return budget.left >= 0;
}
