interface ReportGate {
  /** Whether `admit` would return true. Doesn't record the signature. */
  wouldAdmit(signature: string): boolean;
  admit(signature: string): boolean;
}

/** Admits each signature once, and at most `capacity` in all. */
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
