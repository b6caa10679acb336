#pragma once

#include "Common/Types.h"

class NativeVertexFormat;
class VertexLoader;
struct VertexDeclaration;

/// Owns one native format for each declaration, and one loader for each of the guest's vertex
/// formats, until `Clear`. Video thread only.
namespace VertexFormatCache
{
/// At the start of the video core: no format is current.
void Init();
/// Comes before the renderer goes, because the formats are its objects.
void Clear();

NativeVertexFormat* FindOrCreate(const VertexDeclaration& declaration);
/// The format that an uber shader reads such vertices by: it has every attribute.
NativeVertexFormat* GetUberVertexFormat(const VertexDeclaration& declaration);

/// The loader for the command processor's present descriptor and its attribute group 0 to 7.
const VertexLoader& GetLoader(u32 group);

/// Makes the loader's output the current format, and tells the shaders of it. A pending batch of
/// another format is drawn first.
void SetCurrentFormat(const VertexLoader& loader);
/// Of the batch that is being gathered. Null before the first.
NativeVertexFormat* GetCurrentFormat();
}  // namespace VertexFormatCache
