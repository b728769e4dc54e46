interface ReportGate {
  /** Whether `admit` would let it through; nothing is counted. */
  wouldAdmit(signature: string): boolean;
  admit(signature: string): boolean;
}

/** Lets each signature through once, and no more than `capacity` in all. */
export function createReportGate(capacity: number): ReportGate {
  const admitted = new Set<string>();
  const wouldAdmit = (signature: string) => admitted.size < capacity && !admitted.has(signature);
  return {
    wouldAdmit,
    admit(signature) {
      if (!wouldAdmit(signature)) return false;
      admitted.add(signature);
      return true;
    },
  };
}
