/**
 * Codes for providers that host many streams, so that reports can tell them apart without naming them. Keys are the
 * SHA-256 hashes of their domains. All domains of a provider share one code: the start of its first key.
 */
export const PROVIDER_SUFFIX_HASHES: Readonly<Record<string, string>> = {
  b6231674dd12fc9365c78d627ed9046186293762b85f3ce165a5258bbb838e51: 'b6231674dd12',
  '4dc3a769398cc02559fd9f4d955613e86e7c8a02818f430fd61960152e7b8072': 'b6231674dd12',
  b83974d09bef2f6e3513026fc9f2a92a0c5ef8c97e86c060ab7b61889a7b309a: 'b83974d09bef',
  '3b2ddc6f174c6c4e3e163bbf556f5c7ad5077f3dc09ff48bb74a27062a40161d': '3b2ddc6f174c',
  '564899cbb1805ef604914c572d8584d96329825d5a9938d572b97f22efd873ba': '3b2ddc6f174c',
  aeca8e849d891c78c0d00db616ae56cfc41f9c814d9aa624bee7c6f10c6c0790: 'aeca8e849d89',
  f3b3961d652d2e41faf95a6373d6c4b00d1308696440d0b86853a3e484d9758e: 'aeca8e849d89',
  a835d0213372b56a21c8b8fd88840c9fa45a7ce60019fa19d0f37086144c75c9: 'a835d0213372',
  e792040383990a7e1758f5ff050217255d8fc3646bbe85220dd23e0e1c0bffd6: 'e79204038399',
  '69374e8a2fab05731d2f30bc21f46fcb58a58827a05d40bbf21fd48cbbb48d57': '69374e8a2fab',
  '711b951b39d3e6eb71b29f2759caf3eebe11a771f3f3e53fe72bd304817e4a3a': '711b951b39d3',
};
