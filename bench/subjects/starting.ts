import type { Finding } from '../findings';
export async function starting(_folder: string): Promise<Finding[]> {
  return [];
}
